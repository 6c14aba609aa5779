/*
 * Checks what a ledger takes from an untrusted beacon, and how it ranks pages while old views drop
 * out. Fixed clocks, times and a small limit make the results exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RumLedger } from './RumLedger.ts';

test('a beacon gives only the members that it may give', () => {
  const ledger = new RumLedger({ now: () => 7 });
  const { id, ...view } = ledger.ingestBeacon({
    page: '/',
    id: 'own',
    at: 0,
    lcpMs: 0,
    route: '',
    cls: '1',
    region: 'eu',
    x: 1,
  })!;
  assert.match(id, /^rum-[0-9a-f]{8}-[0-9a-f]{3}$/);
  // An `at` of 0 counts as missing and takes the clock's 7, whereas an `lcpMs` of 0 is kept as a
  // measurement.
  assert.deepEqual(view, { page: '/', at: 7, lcpMs: 0, region: 'eu' });
  for (const payload of [undefined, { page: 1 }, '{"page":"/"}'])
    assert.equal(ledger.ingestBeacon(payload), undefined);
  assert.throws(
    () => ledger.ingestBeacon({ page: '/', userAgent: 'x'.repeat(3000) }),
    /"userAgent" of the beacon has 3000/,
  );
  // Ignored and refused beacons have stored nothing.
  assert.equal(ledger.size(), 1);
});

test('pages are ranked by the 75th percentile of the views that are kept', () => {
  const ledger = new RumLedger({ sessionLimit: 6 });
  ledger.ingest({ page: '/unmeasured', at: 1 });
  ledger.ingest({ page: '/good', at: 1, lcpMs: 2500 });
  ledger.ingest({ page: '/cart', at: 2, lcpMs: 4000, cls: 0.1, jsErrors: 5 });
  ledger.ingest({ page: '/cart', at: 2, lcpMs: 900, cls: 0.3, jsErrors: 0, inpMs: 50 });
  for (const lcpMs of [2000, 3000]) ledger.ingest({ page: '/cart', at: 2, lcpMs });
  // Here the percentile of 900, 2000, 3000 and 4000 is the last. `/good` is left out because 2500
  // does not exceed the threshold.
  assert.deepEqual(ledger.poorPages(), [
    { page: '/cart', sessions: 4, p75LcpMs: 4000, p75InpMs: 50, avgCls: 0.2, errorRate: 0.25 },
  ]);
  const pages = (sinceMs?: number) => ledger.slowestPages(10, { sinceMs, page: '' }).map(({ page }) => page);
  assert.deepEqual([pages(), pages(2)], [['/cart', '/good', '/unmeasured'], ['/cart']]);
  // The seventh view pushes out the oldest, `/unmeasured`.
  ledger.ingest({ page: '/good', at: 3, lcpMs: 9000 });
  assert.deepEqual(pages(), ['/good', '/cart']);
});
