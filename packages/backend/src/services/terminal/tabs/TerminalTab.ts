import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { TabCommands } from '../commands/TabCommands.ts';
import type { HeadlessScreen } from '../output/HeadlessScreen.ts';
import type { TabOutput } from '../output/TabOutput.ts';
import type { SessionEnd, TerminalBackend } from '../TerminalBackend.ts';
import type { TabInput } from './TabInput.ts';

/** One run of a tab's shell or connection. */
export interface TabSession {
  readonly startedAtMs: number;
  /** Whether the screen may still show text of an earlier one. */
  hasOlderText: boolean;
  /** What another attempt says after one that nobody has answered, while it may fare the same. */
  unshown?: string;
}

/** Everything the service holds of one open tab; it goes as a whole when the tab is closed. */
export interface TerminalTab {
  readonly record: TerminalRecord;
  /** In step with the record's title and size. */
  config: TerminalConfig;
  readonly backend: TerminalBackend;
  /** The only session whose output and end concern the tab; none while the next one is being started. */
  session?: TabSession;
  readonly screen: HeadlessScreen;
  readonly output: TabOutput;
  readonly commands: TabCommands;
  readonly input: TabInput;
  lastEnd?: SessionEnd;
  /** Whether its shell lacks a part of the line that is typed into its group, and would run the rest as another command. */
  missesLine: boolean;
  /** Its shell went with the connection, and the next one comes unasked: nobody has seen that yet. */
  hasLostShell?: boolean;
  /** Whether its machine has accepted the login before. */
  hasLoggedIn?: boolean;
  /** Opened by a run of automation, and of no use to anybody once that is over. */
  belongsToRun?: boolean;
  /** Set while the backend ends the session because the tab is being closed. */
  isClosing: boolean;
  /** Local shells in a row that ended right after their start. */
  quickEnds: number;
}
