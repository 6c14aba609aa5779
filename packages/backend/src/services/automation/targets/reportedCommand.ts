import { WINDOWS_TASK_FINISH_PREFIX } from '../../terminal/shell/shellIntegrationMarkers.ts';

/** The lines around an output. The shell puts them together, so that the typed command does not hold them. */
const [OWNER, BEGIN, END] = ['tovrel', 'output-begins', 'output-ends'];
const MARKER = [WINDOWS_TASK_FINISH_PREFIX.slice(0, 9), WINDOWS_TASK_FINISH_PREFIX.slice(9)];

/** The line editors of small shells cut a line at about a thousand bytes, and run what is left of it. */
const PIECE = /(?:\\\d{3}|%%|[^\\%]){1,200}/g;

/**
 * The command in a form in which a plain `sh` reports its end. Each character goes as it is or by its number, so that no
 * line editor acts on one; "command" keeps the shell from dropping the rest after a syntax error.
 */
export function withReport(command: string): string {
  const pieces = Array.from(Buffer.from(command), printable).join('').match(PIECE) ?? [];
  return [
    `printf '%s:%s\\n' ${OWNER} ${BEGIN}`,
    `command eval "$(printf ${pieces.map((piece) => `'${piece}'`).join('\\\n')})"`,
    `printf '\\n%s:%s %s\\n%s%sec=%s\\n' ${OWNER} ${END} "$PWD" ${MARKER.join(' ')} $?`,
  ].join('; ');
}

function printable(byte: number, index: number): string {
  const character = String.fromCharCode(byte);
  if (character === '%') return '%%';
  const isPlain = /[ -~]/.test(character) && !/[\\'!]/.test(character) && !(index === 0 && character === '-');
  return isPlain ? character : `\\${byte.toString(8).padStart(3, '0')}`;
}

/** What the command itself has printed, and the directory in which it has left its shell once it has ended there. */
export function readReport(printed: string): { output: string; directory?: string } {
  const begin = `${OWNER}:${BEGIN}`;
  const end = `${OWNER}:${END} `;
  // The first line may have left the screen.
  const output = printed.slice(printed.includes(begin) ? printed.indexOf(begin) + begin.length : 0);
  const length = output.lastIndexOf(end);
  if (length < 0) return { output: output.trim() };
  const directory = output.slice(length + end.length).split('\n', 1)[0];
  return { output: output.slice(0, length).replace(/^\n/, '').trimEnd(), directory };
}
