import { createAbortError } from '../../../util/async/abort.ts';

/** What a step may still do after the stop of its run: close what it has opened. */
const GRACE_MS = 1000;

/**
 * The outcome of a run's step. The next message waits for a stopped run, so a step that does not heed the stop is left
 * behind; `onLeftBehind` is told before the wait ends.
 */
export async function untilStopped<T>(
  step: Promise<T>,
  signal: AbortSignal,
  onLeftBehind: () => void,
): Promise<T> {
  const { promise: leftBehind, reject } = Promise.withResolvers<never>();
  let timer: NodeJS.Timeout | undefined;
  const onAbort = () => {
    timer = setTimeout(() => {
      onLeftBehind();
      reject(createAbortError());
    }, GRACE_MS);
  };
  if (signal.aborted) onAbort();
  signal.addEventListener('abort', onAbort, { once: true });
  try {
    return await Promise.race([step, leftBehind]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', onAbort);
  }
}
