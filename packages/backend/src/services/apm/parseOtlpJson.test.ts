/*
 * Checks the OTLP intake from both ends: real spans sent by the SDK's exporter over a local HTTP
 * server, and hand-built documents passed straight to the parser. The exporter test goes through
 * ingestOtlp and looks the span up in a SpanLedger afterwards. The others compare what
 * parseOtlpJson returns, or match the reason in the error that a refused document throws.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-http';
import { resourceFromAttributes } from '@opentelemetry/resources';
import { BatchSpanProcessor, TracerProvider } from '@opentelemetry/sdk-trace';
import { ingestOtlp, parseOtlpJson } from './parseOtlpJson.ts';
import { SpanLedger } from './SpanLedger.ts';

const IDS = { traceId: 't', spanId: 's' };

const documentOf = (spans: unknown[], resource?: unknown) => ({
  resourceSpans: [{ resource, scopeSpans: [{ spans }] }],
});

test("spans from the OpenTelemetry SDK's own exporter are taken in", async (t) => {
  const ledger = new SpanLedger();
  const server = createServer(async (request, response) => {
    ingestOtlp(ledger, await json(request));
    response.end('{}');
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  // The port is 0 in listen, so the system picks one, and address() can tell it no earlier than
  // this event.
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/traces`;
  const provider = new TracerProvider({
    resource: resourceFromAttributes({ 'service.name': 'checkout' }),
    spanProcessors: [new BatchSpanProcessor({ exporter: new OTLPTraceExporter({ url }) })],
  });
  // The SDK takes times as pairs of seconds and nanoseconds: two seconds between start and end
  // must come out as a durationMs of 2000.
  const span = provider.getTracer('shop').startSpan('pay', { startTime: [1_700_000_000, 0] });
  span.setStatus({ code: 2 }).end([1_700_000_002, 0]);
  // The batch processor holds ended spans back; shutdown flushes them, so the ledger would still
  // be empty below without this wait.
  await provider.shutdown();

  const { traceId, spanId } = span.spanContext();
  assert.deepEqual(ledger.trace(traceId), [
    {
      traceId,
      spanId,
      service: 'checkout',
      name: 'pay',
      startMs: 1_700_000_000_000,
      durationMs: 2000,
      status: 'error',
    },
  ]);
});

test('what a span lacks is filled in, and what is no span is passed over', () => {
  const base = { ...IDS, service: 'mine', name: 'span', startMs: 0, durationMs: 0, status: 'ok' };
  // The second entry has no spanId and is skipped. The third starts at 2e6 ns, which is 2 ms, and
  // ends before that, so its duration stays 0 instead of going negative.
  const spans = [
    { ...IDS, parentSpanId: '', status: { code: 1 } },
    { traceId: 't' },
    {
      ...IDS,
      parentSpanId: 'p',
      startTimeUnixNano: 2e6,
      endTimeUnixNano: '1',
      status: { code: 'STATUS_CODE_ERROR' },
    },
  ];
  assert.deepEqual(parseOtlpJson(documentOf(spans), 'mine'), [
    base,
    { ...base, parentSpanId: 'p', startMs: 2, status: 'error' },
  ]);
  // None of these yields a span or an error: nothing at all, a document still in its text form,
  // and lists with entries of the wrong shape.
  for (const payload of [
    undefined,
    JSON.stringify(documentOf(spans)),
    { resourceSpans: [null, { scopeSpans: [1] }] },
  ]) {
    assert.deepEqual(parseOtlpJson(payload), []);
  }
});

test('a malformed or huge document is refused whole, with the reason', () => {
  const cases: [unknown, RegExp][] = [
    [documentOf([IDS, null]), /not a span/],
    [documentOf([IDS], { attributes: {} }), /"attributes" of a resource are not a list/],
    [documentOf([IDS, { ...IDS, endTimeUnixNano: 'soon' }]), /"endTimeUnixNano" of a span is not a time/],
    [documentOf([{ ...IDS, name: {} }]), /"name" of a span is not a text/],
    [documentOf([{ ...IDS, name: 'x'.repeat(1e6) }]), /has 1000000 characters; at most 2048/],
    [documentOf(Array(50_001).fill(IDS)), /more than 50000 spans/],
  ];
  // One ledger serves all cases. Several of them put a good span before the bad part, so a size of
  // 0 shows that nothing was stored ahead of the error.
  const ledger = new SpanLedger();
  for (const [payload, reason] of cases) assert.throws(() => ingestOtlp(ledger, payload), reason);
  assert.equal(ledger.size(), 0);
});
