import { type Labels, sortedLabels } from './PrometheusRegistry.ts';

/** A collector that never answers must not gather one open request for each push. */
const POST_TIME_LIMIT_MS = 10_000;

export interface OtlpAnswer {
  ok: boolean;
  status: number;
}

/** The record as OTLP's list of keys and values, sorted by key. */
export function otlpAttributes(attributes?: Labels) {
  return sortedLabels(attributes).map(([key, value]) => ({ key, value: otlpValue(value) }));
}

/** Nanoseconds since the epoch are beyond exact numbers, so they are made as a text. */
export function unixNanoText(ms: number): string {
  return `${Math.trunc(ms)}000000`;
}

/** Posts a document to a collector. An error status is an answer; not reaching the collector is a failure. */
export async function postOtlp(
  url: string,
  body: unknown,
  headers: Record<string, string> = {},
): Promise<OtlpAnswer> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(POST_TIME_LIMIT_MS),
  });
  await response.body?.cancel();
  return { ok: response.ok, status: response.status };
}

function otlpValue(value: Labels[string]) {
  if (typeof value === 'number') return { doubleValue: value };
  return typeof value === 'boolean' ? { boolValue: value } : { stringValue: value };
}
