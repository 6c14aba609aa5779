import type { Labels } from './PrometheusRegistry.ts';

const DEFAULT_INTERVAL_MS = 30_000;
/** A timer that is given more fires every millisecond. */
const MAX_INTERVAL_MS = 2 ** 31 - 1;

export interface OtlpSettings {
  endpoint: string;
  intervalMs: number;
  resourceAttributes: Labels;
}

/** Where metrics are pushed, and how often. An empty first variable switches the push off whatever the second says. */
export function readOtlpSettings(env: NodeJS.ProcessEnv = process.env): OtlpSettings | undefined {
  const endpoint = env.OTEL_EXPORTER_OTLP_ENDPOINT ?? env.TOVREL_OTLP_METRICS_ENDPOINT;
  if (!endpoint) return undefined;
  const intervalMs = Number(env.OTEL_EXPORTER_OTLP_INTERVAL_MS);
  return {
    endpoint,
    intervalMs: intervalMs > 0 ? Math.min(intervalMs, MAX_INTERVAL_MS) : DEFAULT_INTERVAL_MS,
    resourceAttributes: { 'service.name': 'tovrel', 'service.version': env.KORBACKEND_VERSION ?? 'dev' },
  };
}
