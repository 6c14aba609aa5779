import { logger } from '@tovrel/shared/util/logger.ts';
import type { MetricsLedger } from '../sre/MetricsLedger.ts';
import type { AnomalyDetector } from './AnomalyDetector.ts';

const log = logger('EarlyWarningService');

const DEFAULT_COOLDOWN_MS = 900_000;
const DEFAULT_WARN_DAYS = 7;

export interface EarlyWarning {
  kind: 'forecast' | 'anomaly';
  host: string;
  metric: string;
  /** The days of a forecast, the score of an anomaly. */
  value: number;
  /** The threshold of a forecast, the baseline's centre of an anomaly. */
  reference: number;
  message: string;
  at: number;
}

export interface EarlyWarningOptions {
  /** The level that the metric must not reach. */
  threshold: number;
  /** How many days ahead a forecast is worth a warning. */
  warnDays?: number;
  includeAnomalies?: boolean;
}

export interface EarlyWarningDeps {
  ledger: MetricsLedger;
  anomalyDetector: AnomalyDetector;
  onWarning?(warning: EarlyWarning): void;
  proposeChange?(warning: EarlyWarning): Promise<unknown>;
  now?: () => number;
}

type Finding = Omit<EarlyWarning, 'host' | 'metric' | 'at'>;

/** Warns of metrics that near a threshold or leave their baseline. It answers every warning and passes on few. */
export class EarlyWarningService {
  /** A warning of one host, metric and kind is passed on at most once in this time. */
  cooldownMs = DEFAULT_COOLDOWN_MS;
  readonly #deps: EarlyWarningDeps;
  readonly #firedAt = new Map<string, number>();

  constructor(deps: EarlyWarningDeps) {
    this.#deps = deps;
  }

  evaluate(host: string, metric: string, options: EarlyWarningOptions): EarlyWarning[] {
    const at = (this.#deps.now ?? Date.now)();
    const findings = [
      this.#forecast(host, metric, options),
      options.includeAnomalies === false ? undefined : this.#anomaly(host, metric),
    ];
    const warnings = findings.flatMap((finding) => (finding ? { ...finding, host, metric, at } : []));
    for (const warning of warnings) this.#passOn(warning);
    return warnings;
  }

  evaluateHost(host: string, metrics: readonly string[], options: EarlyWarningOptions): EarlyWarning[] {
    return metrics.flatMap((metric) => this.evaluate(host, metric, options));
  }

  evaluateAll(metrics: readonly string[], options: EarlyWarningOptions): EarlyWarning[] {
    return this.#deps.ledger.hosts().flatMap((host) => this.evaluateHost(host, metrics, options));
  }

  #forecast(host: string, metric: string, options: EarlyWarningOptions): Finding | undefined {
    const { threshold, warnDays = DEFAULT_WARN_DAYS } = options;
    const days = this.#deps.ledger.daysUntilThreshold(host, metric, threshold);
    if (days === undefined || days > warnDays) return undefined;
    const wholeDays = Math.ceil(days);
    const outlook =
      days <= 0
        ? `has already crossed ${threshold}`
        : `is forecast to hit ${threshold} in ~${wholeDays} ${wholeDays === 1 ? 'day' : 'days'}`;
    return { kind: 'forecast', value: days, reference: threshold, message: `${host} ${metric} ${outlook}` };
  }

  #anomaly(host: string, metric: string): Finding | undefined {
    const anomaly = this.#deps.anomalyDetector.detectLatest(host, metric);
    if (!anomaly) return undefined;
    const { value, zScore, center } = anomaly;
    const distance = `${value.toFixed(1)} is ${zScore.toFixed(1)}σ from baseline ${center.toFixed(1)}`;
    return {
      kind: 'anomaly',
      value: zScore,
      reference: center,
      message: `${host} ${metric} anomaly: ${distance}`,
    };
  }

  #passOn(warning: EarlyWarning): void {
    const key = warningKey(warning);
    if (warning.at - (this.#firedAt.get(key) ?? -Infinity) < this.cooldownMs) return;
    this.#firedAt.set(key, warning.at);
    log.attempt('onWarning', undefined, () => this.#deps.onWarning?.(warning));
    log.inBackground(
      'proposeChange',
      Promise.try(() => this.#deps.proposeChange?.(warning)),
    );
  }
}

/** Warnings with the same key are repeats of each other. */
export function warningKey({ host, metric, kind }: EarlyWarning): string {
  return `${host}:${metric}:${kind}`;
}
