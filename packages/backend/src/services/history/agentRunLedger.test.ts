/*
 * Checks the run ledger through its public methods, with a new SQLite file for each test that
 * needs one. The tests pass small explicit start times instead of relying on the clock, so that
 * the time limits can be checked exactly. The last test covers the token parser alone and opens no
 * ledger.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { AgentRunLedger, extractUsageTokenBreakdown } from './agentRunLedger.ts';

/**
 * The hook closes the ledger even when an assertion fails. One test closes it earlier itself, so
 * `close` has to bear repeated calls.
 */
function open(t: TestContext): AgentRunLedger {
  const ledger = new AgentRunLedger({ filePath: join(temporaryDirectory(t), 'runs.sqlite') });
  t.after(() => ledger.close());
  return ledger;
}

test('a run keeps its first start and its first end, and sums the tokens of its calls', (t) => {
  const ledger = open(t);
  const inputPreview = `Is [MENTION_TAB:#web-01##ssh-4#] up? ${'x'.repeat(600)}`;
  ledger.startRun({ runId: 'r', sessionId: 's', inputPreview, startedAt: 10 });
  // A repeated start changes neither the session nor the start time.
  ledger.startRun({ runId: 'r', sessionId: 'other', startedAt: 20 });
  // Fractions are cut off and negative counts become 0, so the completion tokens add up to 1 + 0 +
  // 0. The prompt tokens add up to 600.
  ledger.recordUsage('r', { model: 'first', promptTokens: 100, completionTokens: 1.9, totalTokens: 1000 });
  ledger.recordUsage('r', { model: 'second', promptTokens: 200, totalTokens: 1500 });
  // Without a model or a total, the run keeps "second" and 1500 from the call before. The total is
  // the latest one reported, not a sum.
  ledger.recordUsage('r', { promptTokens: 300, completionTokens: -5 });
  // Usage for an unknown run is dropped without an error and creates no run, as the last assertion
  // shows.
  ledger.recordUsage('unknown', { promptTokens: 7 });
  ledger.finishRun('r', 'failed', 'no route to host');
  ledger.finishRun('r', 'completed');

  const { run, usage } = ledger.getRun('r')!;
  // The end time comes from the clock, so it is taken out of the exact comparison.
  const { endedAt, ...rest } = run;
  assert.ok(endedAt);
  assert.deepEqual(rest, {
    runId: 'r',
    sessionId: 's',
    model: 'second',
    inputPreview: `Is @web-01 up? ${'x'.repeat(600)}`.slice(0, 500),
    startedAt: 10,
    status: 'failed',
    error: 'no route to host',
    promptTokens: 600,
    completionTokens: 1,
    lastTotalTokens: 1500,
    usageEvents: 3,
  });
  // The single usage records keep their gaps: the third does not inherit the model or total that
  // the run shows.
  assert.deepEqual(
    usage.map(({ model, totalTokens }) => [model, totalTokens]),
    [
      ['first', 1000],
      ['second', 1500],
      [undefined, undefined],
    ],
  );
  assert.equal(ledger.getRun('unknown'), undefined);
});

test('runs that a crash left open are closed at the next start', (t) => {
  const ledger = open(t);
  for (const runId of ['a', 'b']) ledger.startRun({ runId, sessionId: runId, startedAt: 1 });
  ledger.startRun({ runId: 'now', sessionId: 'a', startedAt: 100 });
  // The bound is exclusive: the run that starts at exactly 100 stays open, and the two from time 1
  // are closed.
  assert.equal(ledger.markStaleRunsAborted(100), 2);
  // Too late to count: the aborted status and its error text must survive this call.
  ledger.finishRun('a', 'completed');
  // Both filters apply together: "now" has the same session but is not aborted, and "b" is aborted
  // but has another session.
  assert.deepEqual(
    ledger.listRuns({ status: 'aborted', sessionId: 'a' }).map((run) => [run.runId, run.error]),
    [['a', 'process exited before run finished']],
  );
  // A limit of 0 still returns one run, the latest started.
  assert.deepEqual(
    ledger.listRuns({ limit: 0 }).map((run) => run.runId),
    ['now'],
  );
});

test('the summary counts the runs of its time by model', (t) => {
  const ledger = open(t);
  const runs = [
    { runId: 'old', startedAt: 1, model: 'big', promptTokens: 500 },
    { runId: 'a', startedAt: 10, model: 'big', promptTokens: 5 },
    { runId: 'b', startedAt: 11, model: 'small', promptTokens: 9 },
  ];
  for (const { runId, startedAt, ...usage } of runs) {
    ledger.startRun({ runId, sessionId: 's', startedAt });
    ledger.recordUsage(runId, usage);
    ledger.finishRun(runId, 'completed');
  }
  // A run with neither usage nor an end counts in the total, but not as completed, and appears
  // under the model "unknown".
  ledger.startRun({ runId: 'silent', sessionId: 's', startedAt: 12 });
  // The bound is inclusive: "a" at 10 counts and "old" at 1 does not, so "big" shows 5 prompt
  // tokens instead of 505, and the total is 9 + 5.
  assert.deepEqual(ledger.summarize({ sinceMs: 10 }), {
    totalRuns: 3,
    completedRuns: 2,
    failedRuns: 0,
    abortedRuns: 0,
    promptTokens: 14,
    completionTokens: 0,
    byModel: [
      { model: 'small', runs: 1, promptTokens: 9, completionTokens: 0 },
      { model: 'big', runs: 1, promptTokens: 5, completionTokens: 0 },
      { model: 'unknown', runs: 1, promptTokens: 0, completionTokens: 0 },
    ],
  });
});

test('a ledger that can no longer write warns and lets the run go on', (t) => {
  const ledger = open(t);
  // Captures the warnings so that they can be checked and stay out of the test output.
  const warn = t.mock.method(console, 'warn', () => {});
  ledger.close();
  ledger.startRun({ runId: 'r', sessionId: 's' });
  // Once the database is closed, reads give empty results and the cleanup reports 0, where an
  // exception would stop the caller.
  assert.deepEqual(ledger.listRuns(), []);
  assert.equal(ledger.summarize().totalRuns, 0);
  assert.equal(ledger.markStaleRunsAborted(1), 0);
  assert.equal(warn.mock.calls[0]!.arguments[0], '[AgentRunLedger] startRun failed:');
  ledger.close();
});

test('token counts are read from the usage record of any provider', () => {
  // A field is passed over when its value is 0 or negative and another spelling has a positive
  // number: 120 wins over 0, and 4 over -1. Numeric strings and NaN do not count as numbers, and a
  // missing record gives zeros.
  const cases: [usage: unknown, promptTokens: number, completionTokens: number][] = [
    [{ prompt_tokens: 0, input_tokens: 120, output_tokens: 7.8 }, 120, 7],
    [{ promptTokens: 3, completion_tokens: -1, completionTokens: 4 }, 3, 4],
    [{ prompt_tokens: '12', inputTokens: Number.NaN }, 0, 0],
    [undefined, 0, 0],
  ];
  for (const [usage, promptTokens, completionTokens] of cases) {
    assert.deepEqual(extractUsageTokenBreakdown(usage), { promptTokens, completionTokens });
  }
});
