// A text area knows only "\n". The file's own text is kept beside it, and each edit is carried over.

/** The text as a text area holds it. */
export function toEditorText(fileText: string): string {
  return fileText.includes('\r') ? fileText.replace(/\r\n?/g, '\n') : fileText;
}

/**
 * The file's text after its editor text has become `edited`: untouched lines keep their ends, new ones take
 * `lineEnd`. `caret` stands behind the change, and tells which of two like lines was touched.
 */
export function applyEdit(fileText: string, edited: string, caret: number, lineEnd: string): string {
  if (lineEnd === '\n' && !fileText.includes('\r')) return edited;
  const before = toEditorText(fileText);
  const shorter = Math.min(before.length, edited.length);
  let [head, tail] = [0, 0];
  const growTail = (limit: number) => {
    while (tail < limit && before[before.length - 1 - tail] === edited[edited.length - 1 - tail]) tail++;
  };
  growTail(Math.min(shorter, edited.length - caret));
  while (head < shorter - tail && before[head] === edited[head]) head++;
  growTail(shorter - head);

  const inserted = edited.slice(head, edited.length - tail);
  const parts = [
    fileText.slice(0, toFileOffset(fileText, head)),
    inserted.replaceAll('\n', lineEnd),
    fileText.slice(toFileOffset(fileText, before.length - tail)),
  ];
  // A lone "\r" that comes to stand before a "\n" would make one line end of two.
  return parts.reduce(
    (text, part) => text + (text.endsWith('\r') && part.startsWith('\n') ? '\r' : '') + part,
  );
}

function toFileOffset(fileText: string, editorOffset: number): number {
  let offset = editorOffset;
  for (let at = fileText.indexOf('\r\n'); at >= 0 && at < offset; at = fileText.indexOf('\r\n', at + 2))
    offset++;
  return offset;
}

/** The kind of line end that a file has most of. */
export function prevailingLineEnd(fileText: string): string {
  if (!fileText.includes('\r')) return '\n';
  const count = (end: string) => fileText.split(end).length - 1;
  const pairs = count('\r\n');
  const [feeds, returns] = [count('\n') - pairs, count('\r') - pairs];
  if (pairs >= feeds && pairs >= returns) return '\r\n';
  return feeds >= returns ? '\n' : '\r';
}
