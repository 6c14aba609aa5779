import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { nameTypedProgram } from '../shell/nameTypedProgram.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import type { CommandLine } from './CommandLine.ts';
import type { ShellState } from './ShellState.ts';

/** What is known of a tab when a command is to be typed into it. */
export interface TabLine {
  readonly record: Readonly<TerminalRecord>;
  readonly backend: TerminalBackend;
  readonly screen: HeadlessScreen;
  readonly ring: RingBufferView;
  /** The tab's own shell. */
  readonly state: ShellState;
  readonly line: CommandLine;
  /** Types keys into the tab. */
  readonly write: (keys: string) => void;
}

/** Empties the line before the cursor. */
export const CUT_LINE = '\x15';

/** Why a command has not been typed. Nothing of it has run. */
export class RefusedCommand extends Error {}

/** The tab still runs the command before. */
export class BusyTab extends RefusedCommand {}

/** The line of somebody who has not sent it off, or a command of which they have sent the first lines. No command joins it. */
export class BegunLineStands extends RefusedCommand {
  constructor(begun: string) {
    super(
      `In the terminal tab stands a line that somebody has begun${begun && `: "${begun}"`}. The shell would take this ` +
        'command for the rest of it, so nothing was run. Use another tab, or ask the user to send that line or to clear ' +
        'it. Once they have said that it is not needed, Ctrl-C by write_stdin clears it.',
    );
  }
}

/** Something reads what is typed that asks for no command. */
export function refuseBusy({ state, screen, record }: TabLine): RefusedCommand {
  const isWindows = record.remoteOs === 'windows';
  // The console of Windows paints the line later than the shell reports it.
  const isShown = state.isRunning && !isWindows;
  const program = isShown && nameTypedProgram(screen.signs.runningLine, false);
  const name = program ? `"${program}"` : 'a program';
  return new RefusedCommand(
    `The terminal tab runs ${name}, which does not ask for a command: it would take this one as its own input. ` +
      'Nothing was run. Answer or end that program with write_stdin, wait until it has ended, or use another tab.',
  );
}

/** The shell asks something before it goes on, and would take a command for the answer. */
export function refuseWhileAsked(question: string): RefusedCommand {
  return new RefusedCommand(
    `The shell of the terminal tab waits for an answer: "${question}". It would take this command for one, so ` +
      'nothing was run. Answer with write_stdin, or use another tab.',
  );
}
