import type { UnseenEnd } from '@tovrel/shared/terminals/unseenEnds.ts';
import type { CommandTrackingToken } from '../TerminalBackend.ts';
import type { CommandPlace } from './CommandPlace.ts';

export type CommandCaptureStatus = 'complete' | 'partial' | 'display-truncated';

/** One tracked command run in a tab, kept until the tab is closed. */
export interface TerminalCommandTask {
  /** Also the `history_command_match_id` that callers quote back. */
  id: string;
  command: string;
  /** The text typed into the tab. */
  wireCommand: string;
  completionTracking?: CommandTrackingToken;
  type: 'wait' | 'nowait';
  status: 'running' | 'finished' | 'aborted';
  /** The tab's output offset when the task started. */
  startOffset: number;
  startTime: number;
  /** While running, the tail of the streamed output; then the final output. */
  output: string;
  /** The emulator's absolute cursor line when the task started. */
  startAbsLine?: number;
  lastOutputAtMs?: number;
  /** Whether the tab's own shell has read it, whatever had the keys when it was called for. */
  isInOwnShell?: boolean;
  capturedOutput?: string;
  displayMode?: 'synthetic-transcript';
  suppressFinishCallback?: boolean;
  endTime?: number;
  exitCode?: number;
  endOffset?: number;
  captureStatus?: CommandCaptureStatus;
}

/** How the wait for a command ends: with the command, with its tab's session, or because the waiter leaves earlier. */
export type WaitOutcome = 'finished' | 'session-ended' | 'aborted' | 'skipped' | 'timed-out';

/** The tab is gone, and with it what it knew of its commands. */
export class UnknownTask extends Error {
  constructor(taskId: string) {
    super(`Task ${taskId} not found.`);
  }
}

/** What a waiter and the finish callback of a tracked command receive. */
export interface TerminalCommandResult {
  outcome: WaitOutcome;
  stdoutDelta: string;
  /** The command's own exit code, or -1 timed out or failed, -2 aborted, -3 wait skipped. */
  exitCode: number;
  isInOwnShell?: boolean;
  /** Set when the command's own exit code is not known. */
  unseen?: UnseenEnd;
  history_command_match_id: string;
  /** Present when the command has finished. */
  captureStatus?: CommandCaptureStatus;
}

export interface RunCommandOptions {
  signal?: AbortSignal;
  /** Whether an abort also types Ctrl-C; true by default. */
  interruptOnAbort?: boolean;
  /** Asked while waiting; true ends the wait, not the command. */
  shouldSkip?: () => boolean;
  /** Waits for the end however long it takes. */
  hasNoLimit?: boolean;
  suppressFinishCallback?: boolean;
  onFinished?: (result: TerminalCommandResult) => void;
  /** The command surely comes back to a prompt, so nobody gives it up for its silence. */
  returnsToPrompt?: boolean;
  /** Where it was meant to run, by default where it would run now. */
  place?: CommandPlace;
  /** The chat for which it runs, whose next one is meant to run where this one ends. */
  chatId?: string;
  /** How long the command waits for a line that somebody has begun, by default half a minute. */
  lineLimitMs?: number;
  /** Called when the command begins to wait for that, and when it no longer does. */
  onBegunLine?: (isAwaited: boolean) => void;
}
