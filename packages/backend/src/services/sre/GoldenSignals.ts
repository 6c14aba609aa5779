import type { CapacityForecastRow, GoldenSignalReport } from '@tovrel/shared/observability/observability.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { ascending, nearestRankPercentile } from '@tovrel/shared/util/statistics.ts';
import { present } from '../../util/present.ts';
import type { MetricsLedger } from './MetricsLedger.ts';

const DEFAULT_WINDOW_MS = 3_600_000;
const DEFAULT_DISK_FULL_PERCENT = 95;
/**
 * A forecast looks at most so many times further ahead than the host has been watched. Otherwise one file that is
 * copied in the first minutes makes a disk "full in 0.1 days", and one busy second a trend of thousands of percent a
 * day. A full series of five and a half hours reaches a week.
 */
const FORECAST_REACH = 30;
/** Shares are rounded to tenths, of which a shorter time may bring none. */
const SHORTEST_GROWTH_MS = 60_000;
/** A build or an upgrade keeps a machine busy for a minute, and nobody needs to look. */
const LASTING_MS = 120_000;

export interface GoldenSignalsDeps {
  ledger: MetricsLedger;
  now?: () => number;
  /** How far back the two sources are asked. */
  windowMs?: number;
  latencyFor?: (host: string, sinceMs: number) => readonly { ms: number }[];
  errorRateFor?: (host: string, sinceMs: number) => number | undefined;
}

export interface ForecastOptions {
  diskFullThresholdPercent?: number;
}

/** Latency, traffic, errors and saturation of each host, and the days until its fullest disk is full. */
export class GoldenSignals {
  readonly #deps: GoldenSignalsDeps;

  constructor(deps: GoldenSignalsDeps) {
    this.#deps = deps;
  }

  report(host: string, options?: ForecastOptions): GoldenSignalReport {
    const { ledger, now = Date.now, windowMs = DEFAULT_WINDOW_MS, latencyFor, errorRateFor } = this.#deps;
    const report: GoldenSignalReport = { host, at: now() };
    // Member by member, since this runs for every host at every snapshot of any of them.
    const put = (
      signal: Exclude<keyof GoldenSignalReport, 'host' | 'at' | 'lasting'>,
      value: number | undefined,
    ) => {
      if (value !== undefined) report[signal] = value;
    };
    const since = report.at - windowMs;
    const latest = ledger.latest(host);
    put('cpuPercent', latest?.cpuUsagePercent);
    put('memPercent', latest?.memoryUsagePercent);
    put('diskPercentMax', latest?.diskUsagePercentMax);
    put('netRxBps', latest?.netRxBytesPerSec);
    put('netTxBps', latest?.netTxBytesPerSec);
    if (latencyFor) {
      const latencies = ascending(latencyFor(host, since).map(({ ms }) => ms));
      put('latencyP50Ms', nearestRankPercentile(latencies, 50));
      put('latencyP95Ms', nearestRankPercentile(latencies, 95));
      put('latencyP99Ms', nearestRankPercentile(latencies, 99));
    }
    put('errorRate', errorRateFor?.(host, since));
    put('diskDaysToFull', this.#daysToFull(host, options));
    if (this.#canForesee(host, 1)) {
      put('cpuTrendPerDay', ledger.trendSlopePerDay(host, 'cpuUsagePercent'));
      put('memTrendPerDay', ledger.trendSlopePerDay(host, 'memoryUsagePercent'));
    }
    const lasting = this.#lasting(host);
    return Object.keys(lasting).length > 0 ? { ...report, lasting } : report;
  }

  reportAll(options?: ForecastOptions): GoldenSignalReport[] {
    return this.#deps.ledger.hosts().map((host) => this.report(host, options));
  }

  capacityForecast(options?: ForecastOptions): CapacityForecastRow[] {
    const { ledger } = this.#deps;
    return ledger.hosts().map((host) => {
      const row: CapacityForecastRow = { host };
      const diskPercent = ledger.latest(host)?.diskUsagePercentMax;
      const daysToFull = this.#daysToFull(host, options);
      if (diskPercent !== undefined) row.diskPercent = diskPercent;
      if (daysToFull !== undefined) row.daysToFull = daysToFull;
      return row;
    });
  }

  #lasting(host: string): NonNullable<GoldenSignalReport['lasting']> {
    const mean = (metric: string) => this.#deps.ledger.latestMean(host, metric, LASTING_MS);
    return present({
      cpu: mean('cpuUsagePercent'),
      mem: mean('memoryUsagePercent'),
      swap: mean('swapUsagePercent'),
      load: mean('loadPercent'),
    });
  }

  #daysToFull(host: string, options?: ForecastOptions): number | undefined {
    const { ledger } = this.#deps;
    const threshold = options?.diskFullThresholdPercent ?? DEFAULT_DISK_FULL_PERCENT;
    const percent = ledger.latest(host)?.diskUsagePercentMax ?? 0;
    // A full disk grows no more, so that no trend would tell of it.
    if (percent >= threshold) return 0;
    const days = ledger.daysUntilThreshold(host, 'diskUsagePercentMax', threshold);
    if (days === undefined || !this.#canForesee(host, days)) return undefined;
    // The trend of a copy that is complete, or of a disk that was emptied, still rises when the disk does not.
    const msToFull = days * DAY_MS;
    const recentMs = Math.min(
      Math.max((2 * msToFull) / FORECAST_REACH, SHORTEST_GROWTH_MS),
      ledger.watchedMs(host),
    );
    const before = ledger.valueBefore(host, 'diskUsagePercentMax', recentMs) ?? percent;
    const expected = (threshold - percent) * (recentMs / msToFull);
    return percent - before >= expected / 2 ? days : undefined;
  }

  #canForesee(host: string, days: number): boolean {
    return days * DAY_MS <= this.#deps.ledger.watchedMs(host) * FORECAST_REACH;
  }
}
