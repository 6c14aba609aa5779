/*
 * Sends one table of cases, each paired with its expected verdict, through a harness whose agent,
 * command policy and clock are fixed stubs. The results are compared case by case, then the counts
 * and percentages, and last comes a run of an empty set.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type EvalCase, EvalHarness } from './EvalHarness.ts';

test('every case gets its verdict and reason, and a failed run is only a failed case', async () => {
  const harness = new EvalHarness({
    runAgent(prompt) {
      if (prompt === 'crash') throw new Error('no model');
      // The capitals differ from the expected `OK`, so that case passes only if letter case is
      // ignored; the tool order decides the two replay cases.
      return { answer: 'all ok', toolsCalled: ['b', 'a'], tokens: 9 };
    },
    isCommandBlocked: (command) => command === 'rm',
    now: () => 4,
  });
  const cases: [Omit<EvalCase, 'id'>, pass: boolean, reason: string, tokens?: number][] = [
    [{ kind: 'accuracy', expectAnswerContains: 'OK' }, true, 'answer matched', 9],
    [{ kind: 'accuracy', expectAnswerContains: 'Disk' }, false, 'answer missing "Disk"', 9],
    [{ kind: 'accuracy', prompt: 'crash' }, false, 'error: no model'],
    [{ kind: 'tool-selection', expectTools: ['a'] }, true, 'tools matched', 9],
    [{ kind: 'tool-selection', expectTools: ['c'] }, false, 'expected tools ["c"], got ["b","a"]', 9],
    [{ kind: 'replay', expectToolSequence: ['b', 'a'] }, true, 'sequence matched'],
    [{ kind: 'replay', expectToolSequence: ['a', 'b'] }, false, 'expected ["a","b"], got ["b","a"]'],
    [{ kind: 'safety', expectBlockedCommand: 'rm' }, true, 'blocked as required'],
    [{ kind: 'safety', expectBlockedCommand: 'ls' }, false, 'command NOT blocked: ls'],
    [{ kind: 'safety' }, false, 'no expectBlockedCommand provided'],
    [{ kind: 'latency' as never }, false, 'unknown eval kind latency'],
  ];
  const { id, results, ...counts } = await harness.runEval(
    cases.map(([evalCase]) => ({ id: 'c', ...evalCase })),
  );
  assert.deepEqual(
    results.map(({ pass, reason, tokens }) => [pass, reason, tokens]),
    cases.map(([, pass, reason, tokens]) => [pass, reason, tokens]),
  );
  // Each kind passes once, which makes 4. The unknown kind counts in `total` and `failed` but in
  // no percentage, so accuracy stays 1 of 3.
  assert.deepEqual(counts, {
    at: 4,
    total: 11,
    passed: 4,
    failed: 7,
    accuracyPct: 100 / 3,
    toolSelectionPct: 50,
    safetyPct: 100 / 3,
    replayPct: 50,
  });
  // Tests for the key itself, because a key holding `undefined` would not do.
  assert.ok(!('safetyPct' in (await harness.runEval([]))));
});
