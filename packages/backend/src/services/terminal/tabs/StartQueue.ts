import { setTimeout as delay } from 'node:timers/promises';

/** A start holds the event loop, and its news every window, for tens of milliseconds; others get as long between two. */
const PAUSE_MS = 50;
/** The tabs get their shells also when nobody says that it is time. */
const MAX_HOLD_MS = 15_000;

/** The starts of tabs that are listed already: held until they are let go, and then made one at a time. */
export class StartQueue {
  readonly #waiting = new Map<string, () => Promise<void>>();
  #hold: NodeJS.Timeout | undefined;

  /** `start` must not reject. */
  add(terminalId: string, start: () => Promise<void>): void {
    this.#waiting.set(terminalId, start);
    this.#hold ??= setTimeout(() => void this.release([]), MAX_HOLD_MS).unref();
  }

  /** Starts the tab out of turn, if it is still waiting. */
  async startNow(terminalId: string): Promise<void> {
    const start = this.#waiting.get(terminalId);
    this.#waiting.delete(terminalId);
    await start?.();
  }

  /** Starts these tabs at once and the others in turn. */
  async release(firstIds: readonly string[]): Promise<void> {
    const isHeld = this.#hold !== undefined;
    clearTimeout(this.#hold);
    this.#hold = undefined;
    await Promise.all(firstIds.map((terminalId) => this.startNow(terminalId)));
    if (!isHeld) return;
    for (const terminalId of this.#waiting.keys()) {
      await delay(PAUSE_MS);
      await this.startNow(terminalId);
    }
  }
}
