import type { UnseenEnd } from '@tovrel/shared/terminals/unseenEnds.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { RunCommandOptions } from '../../terminal/commands/commandTasks.ts';
import { WAIT_LIMIT_MS } from '../../terminal/commands/commandWait.ts';
import { stripTerminalControlSequences } from '../../terminal/output/outputText.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { RunsInFlight } from './RunsInFlight.ts';

/** A longer timer would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
/** Timers and the clock differ by a moment. */
const CLOCK_SLACK_MS = 1000;
/** The characters at the end of an output that records keep. */
const OUTPUT_TAIL = 4096;

const UNSEEN_REASONS: Record<UnseenEnd, string> = {
  unreported: 'the shell did not report one',
  'session-ended': 'the session ended',
  'went-on': `still running after ${WAIT_LIMIT_MS / 1000}s`,
};

export interface TimedCommandDeps {
  terminalService: TerminalService;
  runsInFlight?: RunsInFlight;
}

export interface TimedCommandResult {
  /** Negative when the command's end was not seen. */
  exitCode: number;
  stdoutDelta: string;
  timedOut: boolean;
  /** Why its end was not seen, where that is known. */
  unseen?: string;
}

/**
 * Runs a command until it ends or its time is up; without a time-out that is after two minutes. A command that is given
 * up on is interrupted, so that retries, checks and rollbacks find the tab free.
 */
export async function runCommandWithTimeout(
  { terminalService, runsInFlight }: TimedCommandDeps,
  tabId: string,
  command: string,
  timeoutSeconds = 0,
  returnsToPrompt = false,
): Promise<TimedCommandResult> {
  const stop = runsInFlight?.signal;
  stop?.throwIfAborted();
  const hasLimit = timeoutSeconds > 0;
  const limit = new AbortController();
  const timer = hasLimit ? setTimeout(() => limit.abort(), timerMs(timeoutSeconds)) : undefined;
  try {
    const signal = AbortSignal.any(stop ? [limit.signal, stop] : [limit.signal]);
    const { exitCode, stdoutDelta, unseen } = await awaitCommand(
      terminalService,
      tabId,
      command,
      { signal, returnsToPrompt },
      hasLimit,
    );
    if (exitCode < 0) stop?.throwIfAborted();
    if (exitCode < 0 && limit.signal.aborted) return { exitCode: -1, stdoutDelta, timedOut: true };
    return { exitCode, stdoutDelta, timedOut: false, ...(unseen && { unseen }) };
  } catch (error) {
    // Under a time-out, a tab that refuses the command counts as an attempt that failed.
    if (!hasLimit || stop?.aborted || timeoutSeconds === Number.POSITIVE_INFINITY) throw error;
    return { exitCode: -1, stdoutDelta: '', timedOut: false, unseen: messageOf(error) };
  } finally {
    clearTimeout(timer);
  }
}

async function awaitCommand(
  terminals: TerminalService,
  tabId: string,
  command: string,
  options: RunCommandOptions & { signal: AbortSignal },
  outlastsWaitLimit: boolean,
): Promise<Omit<TimedCommandResult, 'timedOut'>> {
  const startedAt = Date.now();
  const { signal } = options;
  let result = await terminals.runCommandAndWait(tabId, command, options);
  const taskId = result.history_command_match_id;
  const isRunning = () => terminals.getActiveTaskId(tabId) === taskId;
  const printed = () =>
    stripTerminalControlSequences(terminals.getCommandTask(tabId, taskId)?.output ?? '').trimEnd();
  while (outlastsWaitLimit && isRunning()) result = await terminals.waitForTask(tabId, taskId, { signal });

  if (isRunning()) {
    await terminals.waitForTask(tabId, taskId, { signal: AbortSignal.abort() });
    return { exitCode: -1, stdoutDelta: printed(), unseen: UNSEEN_REASONS['went-on'] };
  }
  const { exitCode, stdoutDelta, unseen } = result;
  if (signal.aborted && exitCode < 0) return { exitCode, stdoutDelta: printed() };
  if (exitCode !== -1) return { exitCode, stdoutDelta };
  // A tab without completion markers has been given up on by the service, but its command may still run.
  if (Date.now() - startedAt > WAIT_LIMIT_MS - CLOCK_SLACK_MS) terminals.interrupt(tabId);
  return { exitCode, stdoutDelta, ...(unseen && { unseen: UNSEEN_REASONS[unseen] }) };
}

/** The exit code as records show it, with what is known of an end that was not seen. */
export function shownExit({ exitCode, unseen }: TimedCommandResult): string {
  return unseen ? `${exitCode}, ${unseen}` : `${exitCode}`;
}

export function timerMs(seconds: number): number {
  return Math.min(Math.max(0, seconds) * 1000, LONGEST_TIMER_MS);
}

export function outputTail(output: string): string {
  return output.slice(-OUTPUT_TAIL);
}
