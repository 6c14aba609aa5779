/** The lines around an output. The shell puts them together, so that the typed command does not hold them. */
const [OWNER, BEGIN, END] = ['tovrel', 'output-begins', 'output-ends'];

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
    `printf '\\n%s:%s %s %s\\n' ${OWNER} ${END} $? "$PWD"`,
  ].join('; ');
}

function printable(byte: number, index: number): string {
  const character = String.fromCharCode(byte);
  if (character === '%') return '%%';
  const isPlain = /[ -~]/.test(character) && !/[\\'!]/.test(character) && !(index === 0 && character === '-');
  return isPlain ? character : `\\${byte.toString(8).padStart(3, '0')}`;
}

/** What the command itself has printed; once it has ended in its shell, also its exit code and where it has left that. */
export function readReport(printed: string): {
  stdoutDelta: string;
  end?: { exitCode: number; directory: string };
} {
  const begin = `${OWNER}:${BEGIN}`;
  // The first line may have left the screen.
  const output = printed.slice(printed.includes(begin) ? printed.indexOf(begin) + begin.length : 0);
  const report = new RegExp(`\\n${OWNER}:${END} (\\d+) (.*)`).exec(output);
  const stdoutDelta = output.slice(0, report?.index).replace(/^\n/, '').trimEnd();
  if (!report) return { stdoutDelta };
  return { stdoutDelta, end: { exitCode: Number(report[1]), directory: report[2]! } };
}
