export interface SkillText {
  fields: ReadonlyMap<string, string>;
  body: string;
}

const KEY_LINE = /^([A-Za-z_][A-Za-z0-9_]*)\s*:\s*(.*)$/s;

/**
 * Splits a skill file into the fields between its two lines of dashes and the body after them. The fields are plain
 * texts, one a line, or indented lines after "|" or ">"; without the two lines everything is body.
 */
export function parseSkillText(text: string): SkillText {
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  // The line after the opening one never closes the block.
  const end =
    lines[0] === '---' ? lines.findIndex((line, index) => index >= 2 && line.startsWith('---')) : -1;
  if (end < 0) return { fields: new Map(), body: text };
  const body = [lines[end]!.slice(3), ...lines.slice(end + 1)].join('\n').replace(/^\n+/, '');
  return { fields: parseFields(lines.slice(1, end)), body };
}

function parseFields(lines: readonly string[]): Map<string, string> {
  const fields = new Map<string, string>();
  for (let index = 0; index < lines.length; index++) {
    const [, key, rest] = KEY_LINE.exec(lines[index]!) ?? [];
    if (key === undefined || rest === undefined) continue;
    const value = rest.trim();
    if (value !== '|' && value !== '>') {
      fields.set(key, unquote(value));
      continue;
    }
    const block: string[] = [];
    while (/^\s/.test(lines[index + 1] ?? '')) block.push(lines[++index]!.trimStart());
    fields.set(key, block.join('\n').trim());
  }
  return fields;
}

function unquote(value: string): string {
  const isQuoted = ['"', "'"].some((quote) => value.startsWith(quote) && value.endsWith(quote));
  return isQuoted ? value.slice(1, -1) : value;
}
