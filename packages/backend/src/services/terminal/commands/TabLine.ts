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
}

export const CUT_TO_START = '\x15';
/** With Ctrl-E before it: the line is empty, and Ctrl-Y brings it back. */
export const CUT_LINE = `\x05${CUT_TO_START}`;

/** Why a command has not been typed. Nothing of it has run. */
export class RefusedCommand extends Error {}

/** The tab still runs the command before. */
export class BusyTab extends RefusedCommand {}

export const LINE_IS_CONTINUED =
  'The shell waits for the rest of a command that somebody has begun to type, and would take this one as part of it. Finish that command or cancel it with Ctrl-C first.';
