const DEFAULT_BASE = 1000;
const DEFAULT_MAX = 60_000;
const DEFAULT_JITTER = 0.2;

export interface AutoReconnectOptions {
  baseDelayMs?: number;
  maxDelayMs?: number;
  maxAttempts?: number;
  /** The share of a delay by which it may be longer or shorter, 0 to 1. */
  jitterRatio?: number;
  random?: () => number;
  setTimeoutFn?: (callback: () => void, delayMs: number) => NodeJS.Timeout;
  clearTimeoutFn?: (timer: NodeJS.Timeout) => void;
}

export interface ReconnectSchedule {
  terminalId: string;
  /** The number of the attempt that the pending timer will fire. */
  nextAttempt: number;
  nextDelayMs: number;
  attemptsFired: number;
  active: true;
}

/** Counts and times reconnect attempts per tab; each waits about twice as long as the one before. */
export class AutoReconnect {
  readonly #baseDelayMs: number;
  readonly #maxDelayMs: number;
  readonly #maxAttempts: number;
  readonly #jitterRatio: number;
  readonly #random: () => number;
  readonly #setTimeout: NonNullable<AutoReconnectOptions['setTimeoutFn']>;
  readonly #clearTimeout: NonNullable<AutoReconnectOptions['clearTimeoutFn']>;
  readonly #pending = new Map<string, { timer: NodeJS.Timeout; delayMs: number }>();
  readonly #attempts = new Map<string, number>();
  readonly #excused = new Map<string, number>();

  constructor(options: AutoReconnectOptions = {}) {
    this.#baseDelayMs = Math.max(1, options.baseDelayMs ?? DEFAULT_BASE);
    this.#maxDelayMs = Math.max(this.#baseDelayMs, options.maxDelayMs ?? DEFAULT_MAX);
    this.#maxAttempts = Math.max(1, options.maxAttempts ?? Number.POSITIVE_INFINITY);
    this.#jitterRatio = Math.min(1, Math.max(0, options.jitterRatio ?? DEFAULT_JITTER));
    this.#random = options.random ?? Math.random;
    this.#setTimeout = options.setTimeoutFn ?? setTimeout;
    this.#clearTimeout = options.clearTimeoutFn ?? clearTimeout;
  }

  /** The delay before the given attempt, counted from 1, in milliseconds. */
  delayForAttempt(attempt: number): number {
    const nominal = Math.min(this.#maxDelayMs, this.#baseDelayMs * 2 ** (Math.max(1, attempt) - 1));
    const jitter = nominal * this.#jitterRatio * (2 * this.#random() - 1);
    return Math.max(1, Math.round(nominal + jitter));
  }

  /** Schedules the next attempt in place of a pending one; answers nothing when all attempts are used up. */
  schedule(
    terminalId: string,
    onAttempt: (attempt: number) => void,
    onGiveUp?: (attempts: number) => void,
  ): ReconnectSchedule | undefined {
    this.cancel(terminalId);
    const fired = this.attemptsFor(terminalId);
    if (fired - (this.#excused.get(terminalId) ?? 0) >= this.#maxAttempts) {
      onGiveUp?.(fired);
      return undefined;
    }
    const delayMs = this.delayForAttempt(fired + 1);
    const timer = this.#setTimeout(() => {
      this.#pending.delete(terminalId);
      const attempt = this.attemptsFor(terminalId) + 1;
      this.#attempts.set(terminalId, attempt);
      onAttempt(attempt);
    }, delayMs);
    this.#pending.set(terminalId, { timer, delayMs });
    return this.state(terminalId);
  }

  /** Stops a pending attempt and keeps the count; answers whether one was pending. */
  cancel(terminalId: string): boolean {
    const pending = this.#pending.get(terminalId);
    if (!pending) return false;
    this.#clearTimeout(pending.timer);
    return this.#pending.delete(terminalId);
  }

  /** Lets another attempt follow in place of the latest one, which has harmed nobody. */
  excuse(terminalId: string): void {
    if (this.attemptsFor(terminalId) > 0)
      this.#excused.set(terminalId, (this.#excused.get(terminalId) ?? 0) + 1);
  }

  /** Forgets the count; a pending attempt still fires. */
  reset(terminalId: string): void {
    this.#attempts.delete(terminalId);
    this.#excused.delete(terminalId);
  }

  clear(terminalId: string): void {
    this.cancel(terminalId);
    this.reset(terminalId);
  }

  clearAll(): void {
    for (const { timer } of this.#pending.values()) this.#clearTimeout(timer);
    this.#pending.clear();
    this.#attempts.clear();
    this.#excused.clear();
  }

  isScheduled(terminalId: string): boolean {
    return this.#pending.has(terminalId);
  }

  attemptsFor(terminalId: string): number {
    return this.#attempts.get(terminalId) ?? 0;
  }

  state(terminalId: string): ReconnectSchedule | undefined {
    const pending = this.#pending.get(terminalId);
    if (!pending) return undefined;
    const attemptsFired = this.attemptsFor(terminalId);
    return {
      terminalId,
      nextAttempt: attemptsFired + 1,
      nextDelayMs: pending.delayMs,
      attemptsFired,
      active: true,
    };
  }
}
