/** The name and message of the error that a cancelled operation fails with, however deep it was. */
const ABORT_ERROR = 'AbortError';

export function createAbortError(): Error {
  const error = new Error(ABORT_ERROR);
  error.name = ABORT_ERROR;
  return error;
}

/** Fails when the run has been stopped. */
export function abortIfNeeded(signal?: AbortSignal): void {
  if (signal?.aborted) throw createAbortError();
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Error && (error.name === ABORT_ERROR || error.message === ABORT_ERROR);
}

/** Whether the failure comes from a stop: whatever stopped work fails with, it fails because of that. */
export function isStop(error: unknown, signal: AbortSignal): boolean {
  return signal.aborted || isAbortError(error);
}

/** Pauses for `ms` milliseconds; fails as soon as the signal fires, at once when it already has. */
export function waitWithSignal(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(createAbortError());
      return;
    }
    const onAbort = () => {
      clearTimeout(timer);
      reject(createAbortError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', onAbort);
      resolve();
    }, ms);
    signal?.addEventListener('abort', onAbort, { once: true });
  });
}

/** The outcome of `work`, or a failure as soon as the signal fires; what the work still brings is dropped. */
export function untilAborted<T>(
  work: Promise<T>,
  signal: AbortSignal | undefined,
  failure: () => unknown = () => signal?.reason,
): Promise<T> {
  if (!signal) return work;
  const { promise, resolve, reject } = Promise.withResolvers<T>();
  const onAbort = () => reject(failure());
  if (signal.aborted) onAbort();
  signal.addEventListener('abort', onAbort, { once: true });
  work.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort));
  return promise;
}
