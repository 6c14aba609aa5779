/*
 * Checks which traces are evicted, and that statistics and rankings are right after spans arrive
 * late, out of order or with equal durations.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ApmSpan, SpanLedger } from './SpanLedger.ts';

const span = (traceId: string, changes?: Partial<ApmSpan>): ApmSpan => ({
  traceId,
  spanId: 's',
  service: 'api',
  name: 'op',
  startMs: 0,
  durationMs: 1,
  status: 'ok',
  ...changes,
});

test('the oldest trace goes whole, even the one that just grew', () => {
  const ledger = new SpanLedger({ spanLimit: 3 });
  const after = (traceIds: string) => {
    ledger.ingestBatch([...traceIds].map((id) => span(id)));
    return `${ledger.traceIds().join('')} ${ledger.size()}`;
  };
  // With a limit of 3, the C of "AABC" is the fourth span and drives out both of A's, leaving two.
  // In "BBBB" the trace B ends up alone with four spans and goes itself.
  assert.deepEqual(['AABC', 'DB', 'BBBB', 'B'].map(after), ['BC 2', 'CD 2', ' 0', 'B 1']);
  ledger.clear();
  // Eviction must still work after a clear, and W goes first.
  assert.equal(after('WXYZ'), 'XYZ 3');
});

test('statistics follow every new span', () => {
  const ledger = new SpanLedger();
  for (let ms = 10; ms >= 1; ms--) ledger.ingest(span(`t${ms}`, { durationMs: ms }));
  assert.deepEqual(ledger.serviceStats(), [
    { service: 'api', spanCount: 10, errorCount: 0, errorRate: 0, p50Ms: 6, p95Ms: 10, p99Ms: 10, maxMs: 10 },
  ]);
  const slowest = (limit: number, sinceMs?: number) =>
    ledger.slowestTraces(limit, { sinceMs }).map(({ traceId }) => traceId);
  assert.deepEqual(slowest(2), ['t10', 't9']);

  // The child comes before its root. Together they last from 100 to 110, which ties with t10, and
  // the older trace stands first.
  ledger.ingest(span('late', { service: 'db', parentSpanId: 'p', startMs: 109, status: 'error' }));
  ledger.ingest(span('late', { service: 'web', startMs: 100 }));
  assert.deepEqual(
    [slowest(2), slowest(3), slowest(2, 100)],
    [['t10', 'late'], ['t10', 'late', 't9'], ['late']],
  );
  assert.deepEqual(ledger.summarize('late'), {
    traceId: 'late',
    rootService: 'web',
    spanCount: 2,
    totalDurationMs: 10,
    hasError: true,
    services: ['db', 'web'],
    at: 100,
  });
  // The second list must be back in percentile order although the first was sorted by errors.
  const lists = [
    ledger.bottleneckServices(),
    ledger.serviceStats(),
    ledger.serviceStats({ sinceMs: 101 }),
    ledger.serviceStats({ service: 'web' }),
  ];
  assert.deepEqual(
    lists.map((list) => list.map(({ service }) => service).join()),
    ['db,api,web', 'api,db,web', 'db', 'web'],
  );
});
