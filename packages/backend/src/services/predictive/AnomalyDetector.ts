import { mean, median } from '@tovrel/shared/util/statistics.ts';
import type { MetricsLedger } from '../sre/MetricsLedger.ts';

const DEFAULT_MIN_POINTS = 5;
/** The median absolute deviation of a normal distribution, in standard deviations. */
const MAD_PER_SIGMA = 0.6745;
/** The distance of any other value from a flat baseline: infinite, but JSON can carry it. */
const UNBOUNDED_SCORE = 1_000_000_000;

export interface DetectionOptions {
  /** "robust" (the default) measures by medians, any other word by mean and standard deviation. */
  method?: string;
  /** The score above which a value is an anomaly: 3.5 for "robust", else 3. */
  threshold?: number;
  /** The least size of the baseline. */
  minPoints?: number;
  /** How many of the newest values are tested against those before them. */
  lookbackCount?: number;
}

export interface AnomalyFinding {
  host: string;
  metric: string;
  method: string;
  value: number;
  center: number;
  /** The distance from the centre in units of the baseline's spread. */
  zScore: number;
  threshold: number;
  /** When it was found. */
  at: number;
  valueAt: number;
}

/** @public */
export type MetricAnomaly = AnomalyFinding;

/** Finds the newest values of a metric that lie far outside its own history. */
export class AnomalyDetector {
  readonly #ledger: MetricsLedger;

  constructor(ledger: MetricsLedger) {
    this.#ledger = ledger;
  }

  detect(host: string, metric: string, options: DetectionOptions = {}): AnomalyFinding[] {
    const { method = 'robust', minPoints = DEFAULT_MIN_POINTS } = options;
    const isRobust = method === 'robust';
    const threshold = options.threshold ?? (isRobust ? 3.5 : 3);
    const lookback = Math.max(1, options.lookbackCount ?? 1);
    const { points } = this.#ledger.metricSeries(host, metric);
    if (points.length < minPoints + lookback) return [];

    const baseline = points.slice(0, -lookback).map(({ value }) => value);
    const { center, spread } = isRobust ? robustMeasure(baseline) : classicMeasure(baseline);
    return points.slice(-lookback).flatMap(({ at: valueAt, value }) => {
      const zScore = scoreOf(Math.abs(value - center), spread);
      if (!(zScore > threshold)) return [];
      return { host, metric, method, value, center, zScore, threshold, at: Date.now(), valueAt };
    });
  }

  detectLatest(host: string, metric: string, options?: DetectionOptions): AnomalyFinding | undefined {
    return this.detect(host, metric, { ...options, lookbackCount: 1 })[0];
  }

  detectLatestAll(host: string, metrics: readonly string[], options?: DetectionOptions): AnomalyFinding[] {
    return metrics.flatMap((metric) => this.detectLatest(host, metric, options) ?? []);
  }
}

function robustMeasure(values: number[]) {
  const center = median(values);
  return { center, spread: median(values.map((value) => Math.abs(value - center))) / MAD_PER_SIGMA };
}

function classicMeasure(values: number[]) {
  const center = mean(values);
  return { center, spread: Math.sqrt(mean(values.map((value) => (value - center) ** 2))) };
}

function scoreOf(distance: number, spread: number): number {
  if (spread !== 0) return distance / spread;
  return distance === 0 ? 0 : UNBOUNDED_SCORE;
}
