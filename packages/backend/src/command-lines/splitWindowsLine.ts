import { ANY_COMMAND, type LineCommand, NAMELESS } from './findCommands.ts';

/** Opens a block or an expression, calls what a text names, splits a name, or takes the output of a command. */
const EXPRESSION = /[(){}&`^@]|\$[^;|\n]*=|(^|[;|\n])\s*\.\s/;

/** Runs what a variable or an expression names, in PowerShell. */
const CALLS_VALUE = /(^|[\s;|{(=])(&|iex|Invoke-Expression)\s*[$(]/i;

/** Texts whose signs mean nothing to PowerShell, nor to the Windows command shell, which knows no single quotes. */
const QUOTED = /"(?:[^"$\n]|\$(?!\())*"|'[^'&|\n]*'/g;

/** A command of a plain line. */
const PIECE = new RegExp(`(?:${QUOTED.source}|[^;|\\n])+`, 'g');

/** With these in a line, a quotation mark may be a letter, or another sign a quotation mark. */
const CHANGES_QUOTES = /[`^@#\u2018-\u201f]/;

/** Finds the commands of a line for PowerShell or the Windows command shell, also those in its blocks. */
export function splitWindowsLine(line: string): LineCommand[] {
  const isQuoted = !CHANGES_QUOTES.test(line);
  const isPlain = !EXPRESSION.test(isQuoted ? line.replaceAll(QUOTED, '""') : line);
  const ends = isPlain ? /[;|\n]/ : /[;|\n(){}&=]|(?<!\S)\.(?!\S)/;
  const pieces = isPlain && isQuoted ? (line.match(PIECE) ?? []) : line.split(ends);
  const commands = pieces.flatMap((piece): LineCommand[] => {
    const words = piece.match(/\S+/g);
    const unquote = (word: string) => word.replace(/["'`^]|^@/g, '').replaceAll('\\', '/');
    if (!words) return [];
    // Programs get the items of a list as words.
    const items = words.flatMap((word) => word.split(','));
    const readings = items.length > words.length ? [words, items] : [words];
    return readings.map((reading) => ({
      written: [[...words]],
      meant: reading.map(unquote),
      input: () => [],
      isHarmless: piece.trim() === 'ETX',
    }));
  });
  if (CALLS_VALUE.test(line)) commands.push(ANY_COMMAND);
  return isPlain ? commands : [...commands, NAMELESS];
}
