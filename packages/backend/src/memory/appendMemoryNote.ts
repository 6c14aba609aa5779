const DEFAULT_MAX_CHARS = 40_000;
const MIN_MAX_CHARS = 1000;

const HEAD_LINE = /^(#\s.*|\s*)$/;

/**
 * Adds the note as the last line of the memory text and removes every earlier line that says the same. Above
 * `maxChars` characters the oldest lines go, except for the title.
 */
export function appendMemoryNote(memory: string, note: string, maxChars = DEFAULT_MAX_CHARS): string {
  const cap = Math.max(MIN_MAX_CHARS, maxChars);
  const noteLine = withoutCarriageReturns(note).trim().replace(/\n+/g, ' ');
  const noteKey = toKey(noteLine);
  const kept = withoutCarriageReturns(memory)
    .trimEnd()
    .split('\n')
    .filter((line) => toKey(line) !== noteKey);
  const text = joinLines([...kept, '', noteLine]);
  return text.length <= cap ? text : dropOldest(text.trimEnd().split('\n'), cap);
}

function dropOldest(lines: string[], cap: number): string {
  const firstOfBody = lines.findIndex((line) => !HEAD_LINE.test(line));
  const headEnd = firstOfBody < 0 ? lines.length : firstOfBody;
  let fitting = lines.length;
  for (let length = -1; fitting > headEnd; fitting--) {
    length += lines[fitting - 1]!.length + 1;
    if (length > 0.9 * cap) break;
  }
  // The line that breaks the bound still stays.
  const text = joinLines([...lines.slice(0, headEnd), ...lines.slice(Math.max(headEnd, fitting - 1))]);
  if (text.length <= 1.2 * cap) return text;

  // That line, or the head, is too long by itself. What is newer stays whole, and of the new note all that fits.
  const newer = joinLines(lines.slice(Math.min(fitting, lines.length - 1))).slice(0, Math.floor(cap));
  const older = text.slice(0, text.length - newer.length);
  return joinLines([older.slice(0, Math.floor(cap) - newer.length), newer]);
}

/** Lines that differ only in letter case, white space and bullet say the same. */
function toKey(line: string): string {
  return line
    .toLowerCase()
    .replace(/^\s*[-*+]\s+/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** One text that ends in a line feed, without more than one empty line in a row. */
function joinLines(lines: readonly string[]): string {
  return `${lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()}\n`;
}

function withoutCarriageReturns(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
