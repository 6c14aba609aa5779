import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { DAY_MS } from '../../util/DAY_MS.ts';
import { HostSeries, type TimeWindow } from './HostSeries.ts';
import { flattenSnapshot, type MetricPoint } from './MetricPoint.ts';

/** Five and a half hours at one sample every two seconds, in less than a megabyte. */
const DEFAULT_PER_HOST_LIMIT = 10_000;
/** Hosts are tabs, and nobody tells the ledger that one was closed: it is forgotten after this silence. */
const SILENT_HOST_MS = DAY_MS;
const SWEEP_INTERVAL_MS = 60_000;
/** Runs open and close tabs by the thousand; of the hosts unheard since the last sweep, the latest ones stay. */
const MAX_SILENT_HOSTS = 100;

export interface MetricSeries {
  host: string;
  metric: string;
  points: { at: number; value: number }[];
}

/** The recent metrics of every monitored host, with their trends. All its times come from the points. */
export class MetricsLedger {
  readonly #perHostLimit: number;
  readonly #hosts = new Map<string, HostSeries>();
  #sweptAt = 0;

  constructor({ perHostLimit = DEFAULT_PER_HOST_LIMIT }: { perHostLimit?: number } = {}) {
    this.#perHostLimit = perHostLimit;
  }

  record(host: string, snapshot: ResourceMonitorSnapshot): MetricPoint {
    const point = flattenSnapshot(host, snapshot);
    this.recordPoint(point);
    this.#forgetSilentHosts(point.at);
    return point;
  }

  recordPoint(point: MetricPoint): void {
    const series = this.#hosts.get(point.host);
    if (series) series.append(point);
    else this.#hosts.set(point.host, new HostSeries(point, this.#perHostLimit));
  }

  /** In the order of their first point. */
  hosts(): string[] {
    return [...this.#hosts.keys()];
  }

  series(host: string, window?: TimeWindow): MetricPoint[] {
    return this.#hosts.get(host)?.points(window) ?? [];
  }

  metricSeries(host: string, metric: string, window?: TimeWindow): MetricSeries {
    return { host, metric, points: this.#hosts.get(host)?.values(metric, window) ?? [] };
  }

  latest(host: string): MetricPoint | undefined {
    return this.#hosts.get(host)?.latest;
  }

  /** How long the kept points have watched the host. */
  watchedMs(host: string): number {
    return this.#hosts.get(host)?.spanMs ?? 0;
  }

  /** Needs three points at two different times. */
  trendSlopePerDay(host: string, metric: string, window?: TimeWindow): number | undefined {
    return this.#hosts.get(host)?.slopePerDay(metric, window);
  }

  /** Forecasts only a metric that rises and that the latest point carries; 0 when it is there already. */
  daysUntilThreshold(host: string, metric: string, threshold: number): number | undefined {
    const current = this.latest(host)?.[metric];
    if (typeof current !== 'number') return undefined;
    const slope = this.trendSlopePerDay(host, metric);
    if (slope === undefined || slope <= 0) return undefined;
    return Math.max(0, threshold - current) / slope;
  }

  clear(): void {
    this.#hosts.clear();
  }

  #forgetSilentHosts(now: number): void {
    if (Math.abs(now - this.#sweptAt) < SWEEP_INTERVAL_MS) return;
    this.#sweptAt = now;
    const silent = [...this.#hosts]
      .map(([host, { latest }]) => ({ host, silenceMs: now - latest.at }))
      .filter(({ silenceMs }) => silenceMs > SWEEP_INTERVAL_MS)
      .sort((a, b) => a.silenceMs - b.silenceMs);
    for (const [rank, { host, silenceMs }] of silent.entries()) {
      if (rank >= MAX_SILENT_HOSTS || silenceMs > SILENT_HOST_MS) this.#hosts.delete(host);
    }
  }
}
