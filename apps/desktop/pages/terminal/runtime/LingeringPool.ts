/** How long a runtime outlives its last view, and how often it is then asked whether it is still of use. */
export const RUNTIME_RELEASE_DELAY = 4000;

interface Entry<Runtime> {
  runtime: Runtime;
  refCount: number;
  releaseTimer?: ReturnType<typeof setTimeout>;
}

export interface PooledRuntime extends Disposable {
  /** Whether the window still lists the tab. */
  isOwnedByUi(): boolean;
  isTrackedByBackend(): Promise<boolean>;
}

/** One runtime for each tab. It stays while the tab lives, so that a view that comes back finds its screen. */
export class LingeringPool<Runtime extends PooledRuntime> {
  readonly #entries = new Map<string, Entry<Runtime>>();

  get(terminalId: string): Runtime | undefined {
    return this.#entries.get(terminalId)?.runtime;
  }

  acquireRuntime(terminalId: string, createRuntime: () => Runtime): Runtime {
    const entry = this.#entries.get(terminalId) ?? { runtime: createRuntime(), refCount: 0 };
    this.#entries.set(terminalId, entry);
    entry.refCount++;
    clearTimeout(entry.releaseTimer);
    entry.releaseTimer = undefined;
    return entry.runtime;
  }

  releaseRuntime(terminalId: string): void {
    const entry = this.#entries.get(terminalId);
    if (entry?.refCount && --entry.refCount === 0) this.#checkLater(terminalId, entry);
  }

  #checkLater(terminalId: string, entry: Entry<Runtime>): void {
    const { runtime } = entry;
    const timer = setTimeout(async () => {
      const isAlive = runtime.isOwnedByUi() && (await runtime.isTrackedByBackend().catch(() => false));
      // A view has taken it while the host was asked.
      if (entry.releaseTimer !== timer) return;
      if (isAlive && runtime.isOwnedByUi()) return this.#checkLater(terminalId, entry);
      this.#entries.delete(terminalId);
      runtime[Symbol.dispose]();
    }, RUNTIME_RELEASE_DELAY);
    entry.releaseTimer = timer;
  }
}
