import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { HostSeries, type TimeWindow } from './HostSeries.ts';
import { flattenSnapshot, type MetricPoint, metricsOf } from './MetricPoint.ts';

/** Five and a half hours at one sample every two seconds, in less than a megabyte. */
const DEFAULT_PER_HOST_LIMIT = 10_000;
/** Twice the monitor's longest interval. */
const SILENT_AFTER_MS = 60_000;

export interface MetricSeries {
  host: string;
  metric: string;
  points: { at: number; value: number }[];
}

/** The recent metrics of every monitored host, with their trends. All its times come from the points. */
export class MetricsLedger {
  readonly #perHostLimit: number;
  readonly #hosts = new Map<string, HostSeries>();

  constructor({ perHostLimit = DEFAULT_PER_HOST_LIMIT }: { perHostLimit?: number } = {}) {
    this.#perHostLimit = perHostLimit;
  }

  record(host: string, snapshot: ResourceMonitorSnapshot): MetricPoint {
    const point = flattenSnapshot(host, snapshot);
    this.recordPoint(point);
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

  /** The value that the metric had so long before the latest point; absent when the host was not watched then. */
  valueBefore(host: string, metric: string, ageMs: number): number | undefined {
    return this.#hosts.get(host)?.valueBefore(metric, ageMs);
  }

  /** The mean of the latest `spanMs`, for a host that has not been silent in that time. */
  latestMean(host: string, metric: string, spanMs: number): number | undefined {
    return this.#hosts.get(host)?.latestMean(metric, spanMs, SILENT_AFTER_MS);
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

  /**
   * Forgets the hosts whose tabs are closed. One that is disconnected or has fallen silent gets a point without metrics,
   * since its last figures would pass for today's. Answers whether anything has changed.
   */
  sweep(openTabs: ReadonlyMap<string, { isConnected: boolean }>, now: number): boolean {
    let isChanged = false;
    for (const [host, series] of this.#hosts) {
      const { latest } = series;
      const tab = openTabs.get(host);
      const isSilent = !tab?.isConnected || Math.abs(now - latest.at) > SILENT_AFTER_MS;
      if (tab && (!isSilent || metricsOf(latest).length === 0)) continue;
      if (tab) series.append({ host, at: now });
      else this.#hosts.delete(host);
      isChanged = true;
    }
    return isChanged;
  }

  clear(): void {
    this.#hosts.clear();
  }
}
