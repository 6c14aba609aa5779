/** The lines around an output. The shell puts them together, so that the typed command does not hold them. */
const [OWNER, BEGIN, END] = ['tovrel', 'output-begins', 'output-ends'];

/** Tells the exit code of what has ended, and the shell's directory. */
export const REPORT_END = `printf "\\n%s:%s %s %s\\n" ${OWNER} ${END} $? "$PWD"`;
/** Has a PowerShell tell its directory when a command ends it; its exit code is that of the session. */
export const POWERSHELL_REPORT_AT_EXIT = `$null = Register-EngineEvent PowerShell.Exiting -Action { [Console]::Write("\`n${OWNER}:${END} 0 $PWD\`n") }`;

const REPORT = new RegExp(`(?:^|\\n)${OWNER}:${END} (\\d+) (.*)`);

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
    REPORT_END,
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
  const output = behindBegin(printed);
  const report = REPORT.exec(output);
  const stdoutDelta = output.slice(0, report?.index).replace(/^\n/, '').trimEnd();
  if (!report) return { stdoutDelta };
  return { stdoutDelta, end: { exitCode: Number(report[1]), directory: report[2]! } };
}

/** The same of a command that has ended its shell. What it has left to do then may print more, and the report comes twice. */
export function readLastReport(printed: string): { stdoutDelta: string; directory?: string } {
  const output = behindBegin(printed);
  const stdoutDelta = output.replaceAll(new RegExp(REPORT, 'g'), '').replace(/^\n/, '').trimEnd();
  return { stdoutDelta, directory: REPORT.exec(output)?.[2] };
}

/** The first line may have left the screen, or never been there. */
function behindBegin(printed: string): string {
  const begin = `${OWNER}:${BEGIN}`;
  return printed.slice(printed.includes(begin) ? printed.indexOf(begin) + begin.length : 0);
}
