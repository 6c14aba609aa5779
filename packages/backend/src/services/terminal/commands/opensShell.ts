import { findInner, readCommand } from '../../../command-lines/readCommand.ts';
import { readLine } from '../../../command-lines/readLine.ts';
import { PRINTED } from '../../../command-lines/unquote.ts';
import { isShellName } from '../../../util/processes/isShellName.ts';

/** Where a pipe or a file gives a shell its lines, as in `curl URL | sh`, nobody types any. */
const IS_FED = /(?<!\|)\|(?!\|)|</;

/**
 * Whether a typed line leads to a shell that will ask for commands once it is reached, as `ssh db-01` does and `ssh db-01 uptime`
 * does not. An alias does not tell that, but the program that it runs.
 */
export function opensShell(line: string, running: readonly string[] = []): boolean {
  if (IS_FED.test(line)) return false;
  // Before it becomes the program, the process is a copy of the shell. Some systems tell no more than a name.
  const isProgram = running.length > 1 && !isShellName(running[0]!);
  return isLineOpening(line) || (isProgram && readsTypedLines(running));
}

function isLineOpening(line: string): boolean {
  return readLine(line, undefined).commands.some(({ meant }) => readsTypedLines(meant));
}

function readsTypedLines(command: readonly string[]): boolean {
  return findInner(readCommand(command).slice(0, 1)).some(
    ({ run }) => run === PRINTED || (typeof run === 'string' ? isLineOpening(run) : readsTypedLines(run)),
  );
}
