/** Starting a shell holds the event loop for tens of milliseconds; so long is left to everybody else between two. */
const PAUSE_MS = 25;
/** Whoever has waited for the tab list is served before the first start. */
const FIRST_PAUSE_MS = 500;

/** The starts of tabs that are listed already, one at a time. */
export class StartQueue {
  readonly #waiting = new Map<string, () => Promise<void>>();
  #isRunning = false;

  /** `start` must not reject. */
  add(terminalId: string, start: () => Promise<void>): void {
    this.#waiting.set(terminalId, start);
    if (this.#isRunning) return;
    this.#isRunning = true;
    this.#startNextAfter(FIRST_PAUSE_MS);
  }

  /** Starts the tab out of turn, if it is still waiting. */
  async startNow(terminalId: string): Promise<void> {
    const start = this.#waiting.get(terminalId);
    this.#waiting.delete(terminalId);
    await start?.();
  }

  #startNextAfter(pauseMs: number): void {
    setTimeout(async () => {
      const [terminalId] = this.#waiting.keys();
      this.#isRunning = terminalId !== undefined;
      if (terminalId === undefined) return;
      await this.startNow(terminalId);
      this.#startNextAfter(PAUSE_MS);
    }, pauseMs);
  }
}
