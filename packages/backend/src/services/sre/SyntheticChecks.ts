import type { Probe } from '@tovrel/shared/observability/observability.ts';
import { DEFAULT_PROBE_INTERVAL_MS, type Probers, type ProbeTexts, runProbe } from './runProbe.ts';
import type { EventCounts } from './SloService.ts';

const DEFAULT_PER_CHECK_LIMIT = 1000;

const TEXTS: ProbeTexts = {
  missingProber: (kind) => `no ${kind} prober`,
  unknownKind: (kind) => `unknown check kind ${kind}`,
};

export interface SyntheticCheck extends Probe {
  id: string;
  /** The host whose indicators the check feeds. */
  host: string;
  intervalMs?: number;
}

export interface SyntheticResult {
  checkId: string;
  /** The end of the run. */
  at: number;
  ok: boolean;
  latencyMs: number;
  error?: string;
}

export interface SyntheticChecksDeps extends Probers {
  perCheckLimit?: number;
  now?: () => number;
}

/** Scripted probes of a host's services, whose results give its availability, latency and error rate. */
export class SyntheticChecks {
  readonly #deps: SyntheticChecksDeps;
  readonly #now: () => number;
  readonly #checks = new Map<string, { check: SyntheticCheck; results: SyntheticResult[] }>();

  constructor(deps: SyntheticChecksDeps = {}) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** A check that replaces another continues its history. */
  add(check: SyntheticCheck): SyntheticCheck {
    this.#checks.set(check.id, { check, results: this.#checks.get(check.id)?.results ?? [] });
    return check;
  }

  remove(id: string): boolean {
    return this.#checks.delete(id);
  }

  list(): SyntheticCheck[] {
    return Array.from(this.#checks.values(), ({ check }) => check);
  }

  async run(id: string): Promise<SyntheticResult> {
    const entry = this.#checks.get(id);
    if (!entry) throw new Error(`no synthetic check "${id}"`);
    const start = this.#now();
    const outcome = await runProbe(entry.check, this.#deps, TEXTS);
    const at = this.#now();
    const result = { checkId: id, at, latencyMs: at - start, ...outcome };
    entry.results.push(result);
    if (entry.results.length > (this.#deps.perCheckLimit ?? DEFAULT_PER_CHECK_LIMIT)) entry.results.shift();
    return result;
  }

  /** Runs, one after another, the checks whose interval has passed. */
  async runDue(): Promise<SyntheticResult[]> {
    const results: SyntheticResult[] = [];
    for (const { check } of this.#checks.values()) {
      const waitedMs = this.#now() - (this.latest(check.id)?.at ?? -Infinity);
      if (waitedMs >= (check.intervalMs ?? DEFAULT_PROBE_INTERVAL_MS)) results.push(await this.run(check.id));
    }
    return results;
  }

  sliCounts(host: string, sinceMs: number): EventCounts {
    const results = this.#resultsOf(host, sinceMs);
    return { good: results.filter(({ ok }) => ok).length, total: results.length };
  }

  latencySeries(host: string, sinceMs: number): { at: number; ms: number }[] {
    return this.#resultsOf(host, sinceMs)
      .map(({ at, latencyMs }) => ({ at, ms: latencyMs }))
      .sort((a, b) => a.at - b.at);
  }

  errorRate(host: string, sinceMs: number): number | undefined {
    const { good, total } = this.sliCounts(host, sinceMs);
    return total > 0 ? 1 - good / total : undefined;
  }

  latest(id: string): SyntheticResult | undefined {
    return this.#checks.get(id)?.results.at(-1);
  }

  clear(): void {
    this.#checks.clear();
  }

  #resultsOf(host: string, sinceMs: number): SyntheticResult[] {
    return [...this.#checks.values()]
      .filter(({ check }) => check.host === host)
      .flatMap(({ results }) => results.filter(({ at }) => at >= sinceMs));
  }
}
