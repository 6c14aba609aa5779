/*
 * Feeds a ledger with a fixed clock and checks which deviations it reports, first without a
 * baseline and then with one. The numbers lie close to the default limits, so a small change in a
 * window or a comparison shows up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { type BehaviorEvent, BehaviorLedger } from './BehaviorLedger.ts';

test('the last 24 hours are measured against the thirteen days before them', () => {
  const now = 100 * DAY_MS;
  const ledger = new BehaviorLedger({ now: () => now });
  const run = (daysAgo: number, changes?: Partial<BehaviorEvent>) =>
    ledger.ingest({
      at: now - daysAgo * DAY_MS,
      sessionId: 's',
      status: 'completed',
      promptTokens: 60,
      completionTokens: 40,
      ...changes,
    });
  // A run exactly one day old belongs to today. It failed and has 501 tokens, yet nothing is
  // reported, because there is no baseline and one run is too few for an error spike.
  run(1, { status: 'Failed', model: 'm2', promptTokens: 461, sessionId: 'first' });
  assert.deepEqual(ledger.detect(), []);

  // Day 15 falls outside the window and day 14 just inside, leaving 13 days of two runs: 26.
  for (let daysAgo = 2; daysAgo <= 15; daysAgo++) {
    run(daysAgo, { model: 'm1' });
    run(daysAgo, { model: 'm3', status: 'aborted' });
  }
  assert.deepEqual(ledger.baseline(), {
    runsPerDay: 26 / 14,
    tokensPerRun: 100,
    errorRate: 0.5,
    models: ['m1', 'm3'],
    totalRuns: 26,
    windowDays: 14,
  });
  // Six runs exceed 26 / 14 * 3, about 5.6, and 501 tokens exceed 100 * 5.
  for (let count = 0; count < 5; count++) run(0, { status: 'failed', promptTokens: 9000 });
  assert.deepEqual(
    ledger.detect().map(({ message }) => message),
    [
      'unusual activity: 6 runs today vs baseline 1.9/day',
      'token blowout in session first: 501 tokens vs baseline 100',
      'error spike: 100% of runs failed today vs baseline 50%',
      'unusual model in use: m2 (baseline: m1, m3)',
    ],
  );
  // These limits are about 7.4 runs, 10,000 tokens and an error rate of 1, which must be exceeded
  // and not just reached; only the model remains.
  assert.deepEqual(
    ledger
      .detect({ runSpikeFactor: 4, tokenBlowoutFactor: 100, errorSpikeDelta: 0.5 })
      .map(({ baseline }) => baseline),
    ['m1,m3'],
  );
});
