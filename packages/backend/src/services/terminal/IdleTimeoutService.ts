import { MINUTE_MS } from '@tovrel/shared/util/durations.ts';

const DEFAULT_IDLE_MINUTES = 30;

export interface IdleTerminal {
  terminalId: string;
  /** To one decimal place. */
  idleMinutes: number;
}

/** Knows since when each tab has been unused. A tab that it has never heard of is not idle. */
export class IdleTimeoutService {
  readonly #protectedIds: ReadonlySet<string>;
  readonly #now: () => number;
  readonly #lastActivity = new Map<string, number>();
  #idleMs = 0;

  constructor(
    idleMinutes = DEFAULT_IDLE_MINUTES,
    protectedIds: Iterable<string> = [],
    // Not the time of day: where that is set forward, tabs in use would seem to have been idle.
    now = () => performance.now(),
  ) {
    this.#protectedIds = new Set(protectedIds);
    this.#now = now;
    this.setIdleMinutes(idleMinutes);
  }

  get idleMinutes(): number {
    return this.#idleMs / MINUTE_MS;
  }

  setIdleMinutes(minutes: number): void {
    this.#idleMs = Math.max(0, minutes * MINUTE_MS);
  }

  touch(terminalId: string): void {
    this.#lastActivity.set(terminalId, this.#now());
  }

  /** Starts a tab's clock unless it runs already. */
  register(terminalId: string): void {
    if (!this.#lastActivity.has(terminalId)) this.touch(terminalId);
  }

  forget(terminalId: string): void {
    this.#lastActivity.delete(terminalId);
  }

  isIdle(terminalId: string): boolean {
    return this.idleTerminals([terminalId]).length > 0;
  }

  /** Those of the given tabs that have been unused for the limit or longer. */
  idleTerminals(knownIds: readonly string[]): IdleTerminal[] {
    const now = this.#now();
    return knownIds.flatMap((terminalId) => {
      const lastActivity = this.#lastActivity.get(terminalId);
      if (lastActivity === undefined || this.#protectedIds.has(terminalId)) return [];
      const idleMs = now - lastActivity;
      return idleMs < this.#idleMs
        ? []
        : [{ terminalId, idleMinutes: Math.round((idleMs / MINUTE_MS) * 10) / 10 }];
    });
  }
}
