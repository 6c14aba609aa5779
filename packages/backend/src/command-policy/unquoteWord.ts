/** The parts of a word in which bash reads quotes and backslashes, each in its own way. */
const QUOTED =
  /\$'(?<ansi>(?:[^'\\]|\\.)*)'|'(?<raw>[^']*)'|\$?"(?<double>(?:[^"\\]|\\.)*)"|\\(?<escaped>.)/gs;

const ANSI_ESCAPES = /\\(?:x([0-9a-fA-F]{1,2})|u([0-9a-fA-F]{1,4})|U([0-9a-fA-F]{1,8})|([0-7]{1,3})|(.))/gs;

const ANSI_CONTROLS: Record<string, string> = {
  n: '\n',
  t: '\t',
  r: '\r',
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
};

/** The word that the shell makes of its source text; expansions stay as they are written. */
export function unquoteWord(source: string): string {
  if (!/['"\\]/.test(source)) return source;
  return source.replace(QUOTED, (part, ...match) => {
    const { ansi, raw, double, escaped } = match.at(-1) as Record<string, string | undefined>;
    if (ansi !== undefined) return decodeAnsi(ansi);
    if (raw !== undefined) return raw;
    if (double !== undefined) return double.replace(/\\([$`"\\\n])/g, dropLineBreak);
    return dropLineBreak(part, escaped ?? '');
  });
}

/** A backslash before a line break continues the line: both vanish. */
function dropLineBreak(_escape: string, character: string): string {
  return character === '\n' ? '' : character;
}

function decodeAnsi(text: string): string {
  return text.replace(ANSI_ESCAPES, (_escape, hex, short, long, octal, character) => {
    const digits = hex ?? short ?? long;
    if (digits !== undefined) return fromCodePoint(Number.parseInt(digits, 16));
    if (octal !== undefined) return fromCodePoint(Number.parseInt(octal, 8) & 0xff);
    return ANSI_CONTROLS[character] ?? character;
  });
}

function fromCodePoint(code: number): string {
  return code <= 0x10ffff ? String.fromCodePoint(code) : '';
}
