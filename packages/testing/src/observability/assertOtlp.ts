import assert from 'node:assert/strict';
import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);

// The definitions that OpenTelemetry generated from its protocol files. They come without types.
const { collector } = require('@opentelemetry/otlp-proto-exporter-base/build/src/generated/root.js')
  .opentelemetry.proto;

const REQUESTS = {
  metrics: collector.metrics.v1.ExportMetricsServiceRequest,
  traces: collector.trace.v1.ExportTraceServiceRequest,
};

const ID_BYTES: Record<string, number> = { traceId: 16, spanId: 8, parentSpanId: 8 };

/** Fails unless the JSON text survives the protocol's binary form: an unknown or mistyped member does not. */
export function assertOtlp(signal: keyof typeof REQUESTS, json: string): void {
  const request = REQUESTS[signal];
  const document = JSON.parse(json, (key, value) => {
    if (key === 'intValue') return String(value);
    if (!Object.hasOwn(ID_BYTES, key)) return value;
    // A root span's empty parent is the field's default, which the binary form leaves out.
    if (key === 'parentSpanId' && value === '') return undefined;
    // OTLP writes ids in hexadecimal, where plain protobuf JSON has Base64.
    assert.match(value, new RegExp(`^[0-9a-f]{${ID_BYTES[key]! * 2}}$`));
    return Buffer.from(value, 'hex').toString('base64');
  });
  const decoded = request.decode(request.encode(request.fromObject(document)).finish());
  assert.deepEqual(request.toObject(decoded, { longs: String, bytes: String }), document);
}
