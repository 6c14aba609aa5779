import type { OtlpSpan } from './LlmTraceRecorder.ts';
import { type OtlpAnswer, otlpAttributes, postOtlp } from './otlp.ts';
import type { OtlpSettings } from './otlpSettings.ts';

/** Sends the spans of model calls to the collector that also takes the metrics. */
export function postTraces(
  { endpoint, resourceAttributes }: OtlpSettings,
  spans: OtlpSpan[],
): Promise<OtlpAnswer> {
  const attributes = otlpAttributes({ ...resourceAttributes, 'service.name': 'tovrel-agent' });
  return postOtlp(endpoint.replace(/\/v1\/metrics$/, '/v1/traces'), {
    resourceSpans: [{ resource: { attributes }, scopeSpans: [{ spans }] }],
  });
}
