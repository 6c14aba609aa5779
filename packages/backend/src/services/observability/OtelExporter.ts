/*
 * Turns the metrics of a registry into one OTLP JSON body and posts it to the collector. push
 * builds the body with buildOtlpMetricsPayload, sends it and keeps the answer with its time for
 * last; the clock and the sender can be replaced through the options.
 */
import { type OtlpAnswer, otlpAttributes, postOtlp, unixNanoText } from './otlp.ts';
import type { Labels, PrometheusRegistry } from './PrometheusRegistry.ts';

const SERVICE_NAME = 'tovrel';
const CUMULATIVE = 2;

export interface OtelExporterOptions {
  /** The whole URL of the collector's metrics receiver; nothing is appended. */
  endpoint: string;
  resourceAttributes?: Labels;
  headers?: Record<string, string>;
  now?: () => number;
  send?: typeof postOtlp;
}

/** Pushes a registry to an OpenTelemetry collector as OTLP/HTTP JSON. */
export class OtelExporter {
  readonly #options: OtelExporterOptions;
  /**
   * Undefined until the first answer; a send that throws leaves the previous answer in place.
   */
  #last?: OtlpAnswer & { at: number };

  constructor(options: OtelExporterOptions) {
    if (!options.endpoint) throw new Error('otel exporter needs an endpoint');
    this.#options = options;
  }

  async push(registry: PrometheusRegistry): Promise<OtlpAnswer> {
    const { endpoint, resourceAttributes, headers = {}, now = Date.now, send = postOtlp } = this.#options;
    // The given attributes are spread last, so a "service.name" among them replaces the default.
    const body = buildOtlpMetricsPayload(
      registry,
      { 'service.name': SERVICE_NAME, ...resourceAttributes },
      now(),
    );
    const { ok, status } = await send(endpoint, body, headers);
    // The clock is read again, so this is the time of the answer and not of the samples.
    this.#last = { ok, status, at: now() };
    return { ok, status };
  }

  /** The last answer that the collector gave. */
  last(): (OtlpAnswer & { at: number }) | undefined {
    return this.#last;
  }
}

export function buildOtlpMetricsPayload(
  registry: PrometheusRegistry,
  resourceAttributes: Labels,
  nowMs: number,
) {
  const timeUnixNano = unixNanoText(nowMs);
  const metrics = registry.list().flatMap(({ name, help, type, samples }) => {
    // JSON would turn NaN and Infinity into null, so such values are left out, and a family with
    // no others is dropped below.
    const dataPoints = samples
      .filter(({ value }) => Number.isFinite(value))
      .map(({ labels, value }) => {
        const attributes = otlpAttributes(labels);
        return { ...(attributes.length > 0 && { attributes }), timeUnixNano, asDouble: value };
      });
    if (dataPoints.length === 0) return [];
    // Every type other than "gauge" goes out as a monotonic sum.
    const data =
      type === 'gauge'
        ? { gauge: { dataPoints } }
        : { sum: { dataPoints, aggregationTemporality: CUMULATIVE, isMonotonic: true } };
    return { name, description: help, ...data };
  });
  const resource = { attributes: otlpAttributes(resourceAttributes) };
  return { resourceMetrics: [{ resource, scopeMetrics: [{ scope: { name: SERVICE_NAME }, metrics }] }] };
}
