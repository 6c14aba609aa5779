import { type LineCommand, NAMELESS } from './findCommands.ts';

/** Opens a block or an expression, calls what a text names, splits a name, or takes the output of a command. */
const EXPRESSION = /[(){}&`^@]|\$[^;|\n]*=|(^|[;|\n])\s*\.\s/;

/** Texts whose signs mean nothing to PowerShell, nor to the Windows command shell, which knows no single quotes. */
const QUOTED = /"(?:[^"$\n]|\$(?!\())*"|'[^'&|\n]*'/g;

/** With these in a line, a quotation mark may be a letter, or another sign a quotation mark. */
const CHANGES_QUOTES = /[`^@#\u2018-\u201f]/;

/** Finds the commands of a line for PowerShell or the Windows command shell, also those in its blocks. */
export function splitWindowsLine(line: string): LineCommand[] {
  const quoted: string[] = [];
  const keep = (text: string) => `"${quoted.push(text) - 1}"`;
  const text = CHANGES_QUOTES.test(line) ? line : line.replaceAll(QUOTED, keep);
  const isPlain = !EXPRESSION.test(text);
  const pieces = isPlain
    ? text
        .split(/[;|\n]/)
        .map((piece) => piece.replaceAll(/"(\d+)"/g, (text, index) => quoted[index] ?? text))
    : line.split(/[;|\n(){}&=]|(?<!\S)\.(?!\S)/);
  const commands = pieces.flatMap((piece) => {
    const words = piece.match(/\S+/g);
    const unquote = (word: string) => word.replace(/["'`^]|^@/g, '').replaceAll('\\', '/');
    return words ? [{ written: [[...words]], meant: words.map(unquote), input: () => [] }] : [];
  });
  return isPlain ? commands : [...commands, NAMELESS];
}
