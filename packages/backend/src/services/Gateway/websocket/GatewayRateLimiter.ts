export interface GatewayRateLimiterOptions {
  /** The most requests that a client can send in one burst. */
  capacity?: number;
  refillPerSecond?: number;
  /** Failed authentications in a row that lock a client out. */
  authFailureLimit?: number;
  authLockoutMs?: number;
  /** Milliseconds that only run forward, whatever happens to the system's clock. */
  now?: () => number;
}

export interface RateLimitDecision {
  allowed: boolean;
  remaining: number;
  retryAfterMs?: number;
  reason?: 'rate-limited' | 'locked-out';
}

interface TokenBucket {
  /** May hold a fraction, so that slow refills add up. */
  tokens: number;
  lastRefill: number;
}

interface AuthTracker {
  failures: number;
  lockedUntil: number;
}

/** Clients remembered before the first are forgotten: a caller with many addresses must not fill the memory. */
const MAX_REMEMBERED_CLIENTS = 10_000;

/** Charges each client's requests to a token bucket and locks out clients that keep failing to authenticate. */
export class GatewayRateLimiter {
  readonly #capacity: number;
  readonly #refillPerSecond: number;
  readonly #authFailureLimit: number;
  readonly #authLockoutMs: number;
  readonly #now: () => number;
  readonly #buckets = new Map<string, TokenBucket>();
  readonly #trackers = new Map<string, AuthTracker>();

  constructor(options: GatewayRateLimiterOptions = {}) {
    this.#capacity = options.capacity ?? 60;
    this.#refillPerSecond = options.refillPerSecond ?? 1;
    this.#authFailureLimit = options.authFailureLimit ?? 5;
    this.#authLockoutMs = options.authLockoutMs ?? 60_000;
    this.#now = options.now ?? (() => performance.now());
  }

  get clientCount(): number {
    return this.#buckets.size;
  }

  /** Charges one request to the client; a refused request costs nothing. */
  check(clientKey: string): RateLimitDecision {
    const bucket = this.#refilledBucket(clientKey);
    if (bucket.tokens >= 1) {
      bucket.tokens -= 1;
      return { allowed: true, remaining: Math.floor(bucket.tokens) };
    }
    const retryAfterMs = Math.ceil(((1 - bucket.tokens) / this.#refillPerSecond) * 1000);
    return { allowed: false, remaining: 0, retryAfterMs, reason: 'rate-limited' };
  }

  recordAuthFailure(clientKey: string): RateLimitDecision {
    const now = this.#now();
    const tracker = this.#trackers.get(clientKey) ?? this.#startTracker(clientKey);
    tracker.failures += 1;
    if (tracker.failures >= this.#authFailureLimit) {
      tracker.lockedUntil = now + this.#authLockoutMs;
      tracker.failures = 0;
    }
    if (now < tracker.lockedUntil) {
      return { allowed: false, remaining: 0, retryAfterMs: tracker.lockedUntil - now, reason: 'locked-out' };
    }
    return { allowed: true, remaining: this.#authFailureLimit - tracker.failures };
  }

  recordAuthSuccess(clientKey: string): void {
    this.#trackers.delete(clientKey);
  }

  isLockedOut(clientKey: string): boolean {
    const tracker = this.#trackers.get(clientKey);
    return tracker !== undefined && this.#now() < tracker.lockedUntil;
  }

  forget(clientKey: string): void {
    this.#buckets.delete(clientKey);
    this.#trackers.delete(clientKey);
  }

  #startTracker(clientKey: string): AuthTracker {
    const [oldest] = this.#trackers.keys();
    if (oldest !== undefined && this.#trackers.size >= MAX_REMEMBERED_CLIENTS) this.#trackers.delete(oldest);
    const tracker = { failures: 0, lockedUntil: 0 };
    this.#trackers.set(clientKey, tracker);
    return tracker;
  }

  #refilledBucket(clientKey: string): TokenBucket {
    const now = this.#now();
    const bucket = this.#buckets.get(clientKey);
    if (bucket) {
      this.#refill(bucket, now);
      return bucket;
    }
    if (this.#buckets.size >= MAX_REMEMBERED_CLIENTS) this.#forgetIdleClients(now);
    const fresh = { tokens: this.#capacity, lastRefill: now };
    this.#buckets.set(clientKey, fresh);
    return fresh;
  }

  #refill(bucket: TokenBucket, now: number): void {
    if (now <= bucket.lastRefill) return;
    const gained = ((now - bucket.lastRefill) / 1000) * this.#refillPerSecond;
    bucket.tokens = Math.min(this.#capacity, bucket.tokens + gained);
    bucket.lastRefill = now;
  }

  /** A full bucket is the same as none, so forgetting it changes no decision. */
  #forgetIdleClients(now: number): void {
    for (const [clientKey, bucket] of this.#buckets) {
      this.#refill(bucket, now);
      if (bucket.tokens >= this.#capacity) this.#buckets.delete(clientKey);
    }
  }
}
