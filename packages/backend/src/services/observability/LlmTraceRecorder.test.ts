/*
 * Checks both outputs of the recorder: the spans in a real ledger and those passed to the
 * exporter, which are collected in an array. createRecorder connects the two and fixes the clock,
 * so times can be compared exactly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SpanLedger } from '../apm/SpanLedger.ts';
import { LlmTraceRecorder, type OtlpSpan } from './LlmTraceRecorder.ts';

const CALL = { sessionId: 'xyz', model: 'acme/large', operation: 'chat' };

function createRecorder() {
  const recorder = new LlmTraceRecorder({ now: () => 1_700_000_000_123 });
  const ledger = new SpanLedger();
  const forwarded: OtlpSpan[] = [];
  recorder.setSpanLedger(ledger);
  recorder.setOtlpTraceExporter((spans) => forwarded.push(...spans));
  return { recorder, ledger, forwarded };
}

test('a model call becomes one span in the ledger and one for the collector', () => {
  const { recorder, ledger, forwarded } = createRecorder();
  recorder.record(CALL, { durationMs: 1000.5, inputTokens: 0, finishReason: '', error: 'e'.repeat(2000) });
  // The session id "xyz" has no hex digit, so its trace id is all zeros.
  const [span] = ledger.trace('0'.repeat(32));
  assert.deepEqual([span?.service, span?.name, span?.status], ['llm.chat', 'acme/large chat', 'error']);
  const text = (key: string, stringValue: string) => ({ key, value: { stringValue } });
  // The start is 1700000000123 - 1000.5 ms, and the half millisecond is dropped in the text. Zero
  // tokens are kept, while the empty finish reason leaves no attribute.
  assert.deepEqual(forwarded, [
    {
      traceId: span?.traceId,
      spanId: span?.spanId,
      parentSpanId: '',
      name: 'chat acme/large',
      startTimeUnixNano: '1699999999122000000',
      endTimeUnixNano: '1700000000123000000',
      attributes: [
        text('gen_ai.system', 'acme'),
        text('gen_ai.request.model', 'acme/large'),
        text('gen_ai.operation.name', 'chat'),
        text('session.id', 'xyz'),
        { key: 'gen_ai.usage.prompt_tokens', value: { intValue: 0 } },
        text('error.message', 'e'.repeat(500)),
      ],
      status: { code: 2 },
    },
  ]);
});

test('the calls of a run share its trace, until recording is switched off', () => {
  const { recorder, ledger } = createRecorder();
  const uuid = '4bf92f35-77b3-4da6-a3ce-929d0e0e4736';
  // Without its non-hex characters the last id is 0123456789, repeated and cut to 32 digits.
  for (const runId of [uuid, uuid, 'run-0123456789']) recorder.record({ ...CALL, runId }, { durationMs: -1 });
  recorder.setEnabled(false);
  recorder.record(CALL, { durationMs: 1 });
  assert.deepEqual(ledger.traceIds(), [uuid.replaceAll('-', ''), '01234567890123456789012345678901']);
  // Two spans share the first trace and one has the second; the call after switching off added
  // none.
  assert.equal(ledger.size(), 3);
});
