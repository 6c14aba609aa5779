/*
 * Flattens the ledger's latest points into samples of host, metric and value, then groups them by
 * metric, so that each metric is set once with its hosts as labels.
 */
import { metricsOf } from '../sre/MetricPoint.ts';
import type { MetricsLedger } from '../sre/MetricsLedger.ts';
import { PrometheusRegistry } from './PrometheusRegistry.ts';

export interface HostMetricSample {
  host: string;
  /** The family's name without the prefix. */
  metric: string;
  value: number;
}

/** One gauge a metric, with one sample a host. */
export function registryFromHostMetrics(
  samples: readonly HostMetricSample[],
  { prefix, helpPrefix = 'Tovrel host metric' }: { prefix?: string; helpPrefix?: string } = {},
): PrometheusRegistry {
  const registry = new PrometheusRegistry({ prefix });
  // Done before the grouping: a metric with no finite value forms no group and so gets no gauge.
  const finite = samples.filter(({ value }) => Number.isFinite(value));
  for (const [metric, ofMetric] of Map.groupBy(finite, (sample) => sample.metric)) {
    const labelled = ofMetric.map(({ host, value }) => ({ labels: { host }, value }));
    registry.set(metric, `${helpPrefix} ${metric}`, 'gauge', labelled);
  }
  return registry;
}

/** The latest point of every host. */
export function buildHostMetricsRegistry(ledger: MetricsLedger): PrometheusRegistry {
  // A `cpuUsagePercent` of 12.5 on `local` becomes the metric `host_cpuUsagePercent` with the
  // label `host="local"`.
  return registryFromHostMetrics(
    ledger
      .hosts()
      .flatMap((host) =>
        metricsOf(ledger.latest(host)!).map(([name, value]) => ({ host, metric: `host_${name}`, value })),
      ),
  );
}
