import type { RunCommandOptions } from './commandTasks.ts';

/** How long a waiter stays with a command before the command goes on in the background. */
export const WAIT_LIMIT_MS = 120_000;
/** How often a waiter asks whether its caller wants to go on. */
const SKIP_POLL_MS = 500;

/** What a waiter answers when it leaves before the command has ended. */
export const UNFINISHED = {
  aborted: { stdoutDelta: 'Command aborted by user.', exitCode: -2 },
  skipped: { stdoutDelta: 'USER_SKIPPED_WAIT', exitCode: -3 },
  'timed-out': {
    stdoutDelta: 'Command timed out (120s). The process is still running in the background.',
    exitCode: -1,
  },
};

export type WaitEnd = 'ended' | keyof typeof UNFINISHED;

/** Resolves with the first reason for a waiter to stop waiting. */
export function waitForCommandEnd(
  ended: AbortSignal,
  { signal, shouldSkip, hasNoLimit }: Pick<RunCommandOptions, 'signal' | 'shouldSkip' | 'hasNoLimit'>,
): Promise<WaitEnd> {
  if (ended.aborted) return Promise.resolve('ended');
  if (signal?.aborted) return Promise.resolve('aborted');
  if (shouldSkip?.()) return Promise.resolve('skipped');

  return new Promise((resolve) => {
    const stop = (end: WaitEnd) => {
      clearTimeout(limit);
      clearInterval(poll);
      ended.removeEventListener('abort', onEnded);
      signal?.removeEventListener('abort', onAborted);
      resolve(end);
    };
    const onEnded = () => stop('ended');
    const onAborted = () => stop('aborted');
    const limit = hasNoLimit ? undefined : setTimeout(() => stop('timed-out'), WAIT_LIMIT_MS);
    const poll = shouldSkip && setInterval(() => shouldSkip() && stop('skipped'), SKIP_POLL_MS);
    ended.addEventListener('abort', onEnded);
    signal?.addEventListener('abort', onAborted);
  });
}
