export interface Token {
  kind: 'text' | 'expression' | 'tag';
  text: string;
  /** The first word of a tag. */
  keyword?: string;
  /** Where the token begins in the template. */
  offset: number;
}

/** Cuts a template into literal text, expressions and tags; an opener without a closer is literal text. */
export function tokenize(template: string): Token[] {
  const tokens: Token[] = [];
  // Known beforehand, so that openers without a closer do not each search the whole rest.
  const lastCloser = { '%}': template.lastIndexOf('%}'), '}}': template.lastIndexOf('}}') };
  let textStart = 0;
  const endText = (end: number) => {
    if (end > textStart)
      tokens.push({ kind: 'text', text: template.slice(textStart, end), offset: textStart });
  };

  let offset = template.indexOf('{');
  while (offset >= 0) {
    const second = template[offset + 1];
    const closer = second === '%' ? '%}' : '}}';
    if ((second !== '%' && second !== '{') || lastCloser[closer] < offset + 2) {
      offset = template.indexOf('{', offset + 1);
      continue;
    }
    const end = template.indexOf(closer, offset + 2);
    const inner = template.slice(offset + 2, end);
    endText(offset);
    if (second === '%') {
      const text = cleanTag(inner);
      tokens.push({ kind: 'tag', text, keyword: text.split(/\s/, 1)[0], offset });
    } else {
      tokens.push({ kind: 'expression', text: inner.trim(), offset });
    }
    textStart = end + 2;
    offset = template.indexOf('{', textStart);
  }
  endText(template.length);
  return tokens;
}

/** The markers of white-space control are accepted, and trim nothing. */
function cleanTag(inner: string): string {
  return inner.replace(/^-/, '').replace(/\s-$/, '').trim();
}
