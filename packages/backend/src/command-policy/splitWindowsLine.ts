import { type LineCommand, NAMELESS } from './findCommands.ts';

/** Opens a block or an expression, calls what a text names, splits a name, or takes the output of a command. */
const EXPRESSION = /[(){}&`^@]|\$[^;|\n]*=|(^|[;|\n])\s*\.\s/;

/** Finds the commands of a line for PowerShell or the Windows command shell, also those in its blocks. */
export function splitWindowsLine(line: string): LineCommand[] {
  const isPlain = !EXPRESSION.test(line);
  const pieces = line.split(isPlain ? /[;|\n]/ : /[;|\n(){}&=]|(?<!\S)\.(?!\S)/);
  const commands = pieces.flatMap((piece) => {
    const words = piece.match(/\S+/g);
    const unquote = (word: string) => word.replace(/["'`^]/g, '').replaceAll('\\', '/');
    return words ? [{ written: [[...words]], meant: words.map(unquote) }] : [];
  });
  return isPlain ? commands : [...commands, NAMELESS];
}
