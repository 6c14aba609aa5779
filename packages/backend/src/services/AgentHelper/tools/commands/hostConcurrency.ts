import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('HostConcurrency');

const DEFAULT_PER_HOST = 3;
const DEFAULT_GLOBAL = 12;

export interface HostConcurrencyOptions {
  /** Operations at once on one host; at least 1. */
  perHost?: number;
  /** Operations at once in all; at least 1. */
  global?: number;
  /** The longest wait for a slot; 0 waits as long as it takes. */
  queueTimeoutMs?: number;
}

export interface HostOperationOptions {
  signal?: AbortSignal;
  /** Told how long the operation has waited, right before it starts. */
  onWaitedMs?: (ms: number) => void;
}

export interface HostLoad {
  host: string;
  running: number;
  queued: number;
  limit: number;
}

interface Waiter {
  /** Names the operation to whoever looks into a queue that does not move. */
  readonly label: string;
  grant(): void;
}

/**
 * Bounds how many operations run at once on each host and in all; the others wait, first come, first served per host.
 * Slots are granted only when one is released, and a new operation never overtakes one that waits, for whichever host.
 */
export class HostConcurrency {
  readonly perHost: number;
  readonly #global: number;
  readonly #queueTimeoutMs: number;
  readonly #running = new Map<string, number>();
  /** By host, in the order in which they have begun to wait; never empty. */
  readonly #queues = new Map<string, Set<Waiter>>();
  #operations = 0;

  constructor({ perHost, global, queueTimeoutMs }: HostConcurrencyOptions = {}) {
    this.perHost = Math.max(1, perHost ?? DEFAULT_PER_HOST);
    this.#global = Math.max(1, global ?? DEFAULT_GLOBAL);
    this.#queueTimeoutMs = queueTimeoutMs ?? 0;
  }

  get globalRunningCount(): number {
    return this.#running.values().reduce((sum, count) => sum + count, 0);
  }

  get globalQueuedCount(): number {
    return this.#queues.values().reduce((sum, queue) => sum + queue.size, 0);
  }

  /** Runs the operation under a slot of the host, and answers or fails as it does. */
  async run<T>(
    host: string,
    operation: () => Promise<T>,
    label = '',
    { signal, onWaitedMs }: HostOperationOptions = {},
  ): Promise<T> {
    const key = host.toLowerCase() || 'unknown';
    const number = ++this.#operations;
    const calledAt = performance.now();
    if (this.#queues.size === 0 && this.#hasRoom(key)) {
      if (signal?.aborted) throw new DOMException('Aborted before acquiring a host slot', 'AbortError');
      this.#take(key);
    } else {
      await this.#wait(key, label || `op#${number}`, signal);
    }
    try {
      // Whoever only watches must not stop the operation.
      log.attempt('onWaitedMs', undefined, () => onWaitedMs?.(performance.now() - calledAt));
      return await operation();
    } finally {
      this.#release(key);
    }
  }

  /** The hosts with running operations, then those that only have waiting ones. */
  stats(): HostLoad[] {
    const hosts = new Set([...this.#running.keys(), ...this.#queues.keys()]);
    return Array.from(hosts, (host) => ({
      host,
      running: this.#running.get(host) ?? 0,
      queued: this.#queues.get(host)?.size ?? 0,
      limit: this.perHost,
    }));
  }

  #hasRoom(host: string): boolean {
    return (this.#running.get(host) ?? 0) < this.perHost && this.globalRunningCount < this.#global;
  }

  #take(host: string): void {
    this.#running.set(host, (this.#running.get(host) ?? 0) + 1);
  }

  #release(host: string): void {
    const running = this.#running.get(host)! - 1;
    if (running > 0) this.#running.set(host, running);
    else this.#running.delete(host);

    for (const [waitingHost, queue] of this.#queues) {
      for (const waiter of queue) {
        if (!this.#hasRoom(waitingHost)) break;
        this.#take(waitingHost);
        waiter.grant();
      }
    }
  }

  /** Resolves once a slot is taken for the waiter; one that gives up has none. */
  #wait(host: string, label: string, signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const queue = this.#queues.get(host) ?? new Set();
      this.#queues.set(host, queue);
      const leave = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
        queue.delete(waiter);
        if (queue.size === 0) this.#queues.delete(host);
      };
      const giveUp = (reason: Error) => {
        leave();
        reject(reason);
      };
      const onAbort = () => giveUp(new DOMException('Aborted while waiting for a host slot', 'AbortError'));
      const waiter: Waiter = {
        label,
        grant: () => {
          leave();
          resolve();
        },
      };
      const limitMs = this.#queueTimeoutMs;
      const timer = limitMs
        ? setTimeout(
            () => giveUp(new Error(`host queue timeout after ${limitMs}ms waiting for ${host}`)),
            limitMs,
          ).unref()
        : undefined;
      queue.add(waiter);
      if (signal?.aborted) onAbort();
      else signal?.addEventListener('abort', onAbort);
    });
  }
}

let defaultHostConcurrency: HostConcurrency | undefined;

/** The limits that everything shares which the agent runs on many hosts at once. */
export function getDefaultHostConcurrency(): HostConcurrency {
  defaultHostConcurrency ??= new HostConcurrency();
  return defaultHostConcurrency;
}

/** The machine behind a tab, as far as its configuration tells; ports and users do not count. */
export function hostKeyForTab(
  tab: Pick<TerminalRecord, 'id' | 'type'>,
  config: TerminalConfig | null | undefined,
): string {
  const host = config && 'host' in config ? config.host.trim().toLowerCase() : '';
  if (host) return host;
  const path = config && 'path' in config ? config.path.trim() : '';
  if (path) return `serial:${path}`;
  return (config ?? tab).type.toLowerCase() === 'local' ? 'local' : `tab:${tab.id}`;
}
