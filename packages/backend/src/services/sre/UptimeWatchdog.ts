import type {
  Probe,
  WatchdogState,
  WatchdogStatus,
  WatchdogTarget,
} from '@tovrel/shared/observability/observability.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { shortId } from '../../util/shortId.ts';
import { DEFAULT_PROBE_INTERVAL_MS, type Probers, type ProbeTexts, runProbe } from './runProbe.ts';

const log = logger('UptimeWatchdog');

const DEFAULT_DOWN_AFTER = 3;

const TEXTS: ProbeTexts = {
  missingProber: (kind) => `no ${kind} prober configured`,
  unknownKind: (kind) => `unknown probe kind ${kind}`,
};

export type WatchdogTransition = (status: WatchdogStatus, from: WatchdogState, to: WatchdogState) => void;

export interface UptimeWatchdogDeps extends Probers {
  onTransition?: WatchdogTransition;
  now?: () => number;
}

/** Probes its targets and moves each between "up", "degraded" and "down" by its failures in a row. */
export class UptimeWatchdog {
  readonly #deps: UptimeWatchdogDeps;
  readonly #now: () => number;
  readonly #statuses = new Map<string, WatchdogStatus>();

  constructor(deps: UptimeWatchdogDeps = {}) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** A target that is known already keeps its status. */
  upsert(definition: Probe & { name: string } & Partial<WatchdogTarget>): WatchdogTarget {
    const target: WatchdogTarget = {
      ...definition,
      id: definition.id || shortId('wt'),
      downAfter: definition.downAfter ?? DEFAULT_DOWN_AFTER,
      intervalMs: definition.intervalMs ?? DEFAULT_PROBE_INTERVAL_MS,
    };
    const status = this.#statuses.get(target.id);
    if (status) status.target = target;
    else this.#statuses.set(target.id, { target, state: 'unknown', consecutiveFailures: 0 });
    return target;
  }

  remove(id: string): boolean {
    return this.#statuses.delete(id);
  }

  list(): WatchdogTarget[] {
    return this.allStatus().map(({ target }) => target);
  }

  getStatus(id: string): WatchdogStatus | undefined {
    return this.#statuses.get(id);
  }

  allStatus(): WatchdogStatus[] {
    return [...this.#statuses.values()];
  }

  async probe(id: string): Promise<WatchdogStatus> {
    const status = this.#statuses.get(id);
    if (!status) throw new Error(`no watchdog target "${id}"`);
    const start = this.#now();
    const { ok, error } = await runProbe(status.target, this.#deps, TEXTS);
    const end = this.#now();

    // Read only now: an overlapping probe may have changed the state, and has reported that itself.
    const from = status.state;
    status.lastProbeAt = end;
    if (error) status.lastError = error;
    else delete status.lastError;
    if (ok) {
      status.consecutiveFailures = 0;
      status.lastOkAt = end;
      status.lastLatencyMs = end - start;
      status.state = 'up';
    } else {
      status.consecutiveFailures++;
      status.state = status.consecutiveFailures >= status.target.downAfter ? 'down' : 'degraded';
    }

    const isStillWatched = this.#statuses.get(id) === status;
    if (isStillWatched && status.state !== from) {
      log.attempt('onTransition', undefined, () => this.#deps.onTransition?.(status, from, status.state));
    }
    return status;
  }

  /** Probes, one after another, the targets whose interval has passed. */
  async probeDue(): Promise<WatchdogStatus[]> {
    const probed: WatchdogStatus[] = [];
    for (const { target, lastProbeAt = -Infinity } of this.#statuses.values()) {
      if (this.#now() - lastProbeAt >= target.intervalMs) probed.push(await this.probe(target.id));
    }
    return probed;
  }
}
