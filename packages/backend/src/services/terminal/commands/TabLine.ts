import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { RingBufferView } from '../output/ChunkedRingBuffer.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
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
      `In the terminal tab stands a line that somebody has begun: "${begun}". The shell would take this command for the ` +
        'rest of it, so nothing was run. Use another tab, or ask the user to send that line or to clear it. Once they have ' +
        'said that it is not needed, Ctrl-C by write_stdin clears it.',
    );
  }
}

/** The shell asks something before it goes on, and would take a command for the answer. */
export function refuseWhileAsked(question: string): RefusedCommand {
  return new RefusedCommand(
    `The shell of the terminal tab waits for an answer: "${question}". It would take this command for one, so ` +
      'nothing was run. Answer with write_stdin, or use another tab.',
  );
}
