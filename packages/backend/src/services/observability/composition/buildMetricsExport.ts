/*
 * Gathers the ways to export metrics in one object: an empty registry, an OTLP exporter when there
 * are settings for it, and a render that rebuilds the host gauges from the ledger at each call.
 */
import type { MetricsLedger } from '../../sre/MetricsLedger.ts';
import { buildHostMetricsRegistry, registryFromHostMetrics } from '../hostMetrics.ts';
import { OtelExporter } from '../OtelExporter.ts';
import type { OtlpSettings } from '../otlpSettings.ts';
import { PrometheusRegistry } from '../PrometheusRegistry.ts';

export function buildMetricsExport(ledger: MetricsLedger, otlp: OtlpSettings | undefined) {
  return {
    registry: new PrometheusRegistry(),
    otel: otlp && new OtelExporter(otlp),
    registryFromHostMetrics,
    renderPrometheus: () => buildHostMetricsRegistry(ledger).render(),
  };
}
