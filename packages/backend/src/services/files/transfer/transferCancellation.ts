export const FILESYSTEM_TRANSFER_CANCELLED_CODE = 'KORVASH_FS_TRANSFER_CANCELLED';

export function createTransferCancelledError(): Error {
  return Object.assign(new Error('Transfer cancelled by user.'), {
    code: FILESYSTEM_TRANSFER_CANCELLED_CODE,
  });
}

export function isFileSystemTransferCancelledError(error: unknown): boolean {
  return (error as { code?: unknown } | null | undefined)?.code === FILESYSTEM_TRANSFER_CANCELLED_CODE;
}

/** True for what the platform's own operations fail with when their signal fires. */
export function isAbortLikeError(error: unknown): boolean {
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown };
  return name === 'AbortError' || code === 'ABORT_ERR';
}

/** Lets the steps of one transfer end as soon as its signal fires. */
export class TransferCancellation {
  readonly signal: AbortSignal | undefined;
  readonly #abandoned = new Set<Promise<unknown>>();

  constructor(signal?: AbortSignal) {
    this.signal = signal;
  }

  check(): void {
    if (this.signal?.aborted) throw createTransferCancelledError();
  }

  /** The call's own outcome, or the cancellation when that comes first; the call then runs on unobserved. */
  async awaitWithCancellation<T>(start: () => Promise<T>): Promise<T> {
    this.check();
    const { signal } = this;
    if (!signal) return start();
    const cancelled = Promise.withResolvers<never>();
    const onAbort = () => cancelled.reject(createTransferCancelledError());
    signal.addEventListener('abort', onAbort, { once: true });
    const call = start();
    try {
      return await Promise.race([call, cancelled.promise]);
    } catch (error) {
      if (signal.aborted) this.#remember(call);
      throw error;
    } finally {
      signal.removeEventListener('abort', onAbort);
    }
  }

  /** Resolves when no abandoned call can change a file any more. */
  async settled(): Promise<void> {
    await Promise.all(this.#abandoned);
  }

  #remember(call: Promise<unknown>): void {
    const end = call.then(
      () => {},
      () => {},
    );
    this.#abandoned.add(end);
    void end.then(() => this.#abandoned.delete(end));
  }
}
