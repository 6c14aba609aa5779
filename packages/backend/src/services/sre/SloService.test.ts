/*
 * Tests objectives against a counting source that returns fixed numbers of good and total events.
 * The first test pins the arithmetic of the error budget, the second how objectives are named,
 * validated, looked up and removed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SloService } from './SloService.ts';

const API = { name: 'Api', target: 0.99, windowMs: 100 };

test('the burn rate is the errors in units of the budget, and fast only above the threshold', async () => {
  // With a target of 0.99 the budget is 1 percent of errors: 995 good of 1000 is 0.5 percent, a
  // burn rate of 0.5, and 970 good gives 3. The rates are compared exactly, so no rounding residue
  // may show.
  const cases: [target: number, good: number, burnRate: number, remaining: number, fast: boolean][] = [
    [0.99, 995, 0.5, 0.5, false],
    [0.99, 990, 1, 0, false],
    [0.99, 980, 2, 0, false],
    [0.9995, 999, 2, 0, false],
    [0.99, 970, 3, 0, true],
  ];
  for (const [target, good, ...expected] of cases) {
    const slos = new SloService({ source: { count: async () => ({ good, total: 1000 }) } });
    const evaluation = await slos.evaluate(slos.upsert({ ...API, target }).id);
    assert.deepEqual(
      [evaluation.burnRate, evaluation.errorBudgetRemaining, evaluation.fastBurning],
      expected,
    );
    // A rate of exactly 1 forecasts nothing; above it the budget is already spent.
    assert.equal(slos.daysToBudgetExhaustion(evaluation), expected[0] > 1 ? 0 : undefined);
    // The same name updates the objective, and a threshold of 5 makes a rate of 3 slow.
    slos.upsert({ ...API, target, fastBurnThreshold: 5 });
    assert.equal((await slos.evaluate('api')).fastBurning, false);
  }
});

test('an objective is updated by its exact name, found by any spelling, and validated only when new', async (t) => {
  const count = t.mock.fn(() => ({ good: 0, total: 0 }));
  const slos = new SloService({ source: { count }, now: () => 500 });
  assert.throws(() => slos.upsert({ ...API, target: 1 }), /SLO target must be a fraction/);
  assert.throws(() => slos.upsert({ ...API, windowMs: 0 }), /SLO windowMs must be positive/);
  const { id } = slos.upsert(API);
  // Without events there is no ratio, so the rates are absent, not 0.
  assert.deepEqual(await slos.evaluateAll(), [{ sloId: id, total: 0, good: 0, fastBurning: false, at: 500 }]);
  assert.deepEqual(count.mock.calls[0]?.arguments, [id, 400, 500]);

  // A target of 1 is accepted in an update. It leaves no error budget, so the next evaluation has
  // an sli but no burn rate.
  assert.equal(slos.upsert({ ...API, target: 1 }).id, id);
  count.mock.mockImplementation(() => ({ good: 1, total: 2 }));
  assert.deepEqual(await slos.evaluate(' API '), {
    sloId: id,
    total: 2,
    good: 1,
    sli: 0.5,
    fastBurning: false,
    at: 500,
  });
  assert.notEqual(slos.upsert({ ...API, name: 'api' }).id, id);
  // Two objectives now differ only in case, and the first one is removed.
  assert.ok(slos.remove('api'));
  await assert.rejects(slos.evaluate(id), { message: `no SLO "${id}"` });
});
