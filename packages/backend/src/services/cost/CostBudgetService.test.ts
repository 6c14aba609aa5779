/*
 * Checks how token usage becomes dollars, how budgets rate that spend, and how the feed carries
 * agent runs into the cost service. Most tests share a fixed clock and a price of one dollar per
 * million prompt tokens, so millions of tokens read directly as dollars. The feed is driven first
 * by an in-memory run source whose records the test changes between passes, then by a real ledger
 * on disk.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AgentRunRecord } from '@tovrel/shared/chat/agentRuns.ts';
import type { CostSettings } from '@tovrel/shared/settings/settings.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { AgentRunLedger } from '../history/agentRunLedger.ts';
import { CostBudgetService } from './CostBudgetService.ts';
import { CostFeed, type RunSource } from './CostFeed.ts';
import { createCostRefresher } from './createCostRefresher.ts';

const M = 1_000_000;
/**
 * Months count from zero here, so this is noon UTC on 10 February.
 */
const NOW = Date.UTC(2027, 1, 10, 12);

const createCost = () =>
  new CostBudgetService({ prices: { default: { promptPer1M: 1, completionPer1M: 2 } }, now: () => NOW });

test('usage is priced by the table of the moment', () => {
  const cost = createCost();
  // Half a million prompt tokens cost $0.50 and a quarter million completion tokens at $2 another
  // $0.50. The model's name is also a member of every plain object, which must not pass for a
  // price.
  assert.equal(cost.record({ model: 'constructor', promptTokens: M / 2, completionTokens: M / 4 }), 1);
  // The negative count is taken as 0, so only the prompt's dollar remains.
  assert.equal(cost.record({ model: 'big', promptTokens: M, completionTokens: -5, profileId: 'p' }), 1);
  assert.throws(() => cost.record({ model: '' }), { message: 'usage event needs a model' });
  // The new table has no default entry: past usage of `constructor` drops to $0, while that of
  // `big` rises to $3.
  cost.setPrices({ big: { promptPer1M: 3, completionPer1M: 15 } });
  assert.deepEqual(cost.summarize({ model: '*' }), {
    totalUsd: 3,
    promptTokens: 1.5 * M,
    completionTokens: M / 4,
    byModel: [
      { model: 'big', usd: 3, promptTokens: M, completionTokens: 0 },
      { model: 'constructor', usd: 0, promptTokens: M / 2, completionTokens: M / 4 },
    ],
  });
  assert.equal(cost.summarize({ profileId: 'p' }).promptTokens, M);
});

test('a day is a UTC day, and a month is 31 days from its first', () => {
  const cost = createCost();
  // The month starts on 1 February, and 31 days later is 4 March at 00:00. The last millisecond of
  // 3 March is therefore in, and 4 March itself is out.
  const times = {
    march3: Date.UTC(2027, 2, 4) - 1,
    march4: Date.UTC(2027, 2, 4),
    january: Date.UTC(2027, 1, 1) - 1,
    first: Date.UTC(2027, 1, 1),
    today: Date.UTC(2027, 1, 10),
    tomorrow: Date.UTC(2027, 1, 11),
  };
  for (const [model, at] of Object.entries(times)) cost.record({ model, at, promptTokens: 1 });
  const models = (period?: string) =>
    cost
      .summarize({ period })
      .byModel.map(({ model }) => model)
      .join();
  // A period other than "daily" means the month. The models cost the same, so sorting by cost
  // leaves their order alone.
  assert.deepEqual([models(), models('weekly')], ['today', 'march3,first,today,tomorrow']);
});

test('a check answers the strictest action of the budgets that cover the run', () => {
  const cost = createCost();
  // Today's spend is $8; with yesterday's $90 the month stands at $98.
  cost.record({ model: 'big', promptTokens: 8 * M });
  cost.record({ model: 'big', promptTokens: 90 * M, at: NOW - DAY_MS });
  assert.deepEqual(cost.check(), { action: 'ok', statuses: [] });
  // 8 of 10 dollars is exactly the default warning ratio of 0.8, which already warns.
  cost.setBudget({ id: 'Warn', model: '*', capUsd: 10 });
  cost.setBudget({ id: 'deny', model: 'big', period: 'monthly', capUsd: 98, overAction: 'deny' });
  // A full budget without an `overAction` throttles.
  cost.setBudget({ id: 'full', model: 'big', capUsd: 8 });
  // With `warnAt` 0 it warns before anything is spent.
  cost.setBudget({ id: 'eager', profileId: 'p', capUsd: 1, warnAt: 0 });
  const outcome = (run: object) => {
    const { action, statuses } = cost.check(run);
    return `${action}: ${statuses.map((status) => status.action)}`;
  };
  // A budget for one model or profile does not cover a run that names none, so the empty run meets
  // only `Warn`. At time 0 nothing had been spent yet.
  assert.deepEqual([{}, { model: 'big' }, { model: 'small', profileId: 'p' }, { at: 0 }].map(outcome), [
    'warn: warn',
    'deny: warn,deny,throttle',
    'warn: warn,warn',
    'ok: ok',
  ]);
  // Sorting follows the locale; by character code, the capital W would come first.
  assert.equal(
    cost
      .listBudgets()
      .map(({ id }) => id)
      .join(),
    'deny,eager,full,Warn',
  );
  assert.throws(() => cost.setBudget({ id: '', capUsd: 1 }), { message: 'budget needs an id' });
  assert.throws(() => cost.setBudget({ id: 'x', capUsd: Number.NaN }), {
    message: 'budget x capUsd must be > 0',
  });
});

test('budgets set at run time outlive every settings write that leaves the saved budgets alone', () => {
  const cost = createCost();
  const settings: CostSettings = { modelPrices: {}, budgets: [{ id: 'saved', period: 'daily', capUsd: 1 }] };
  const refresh = createCostRefresher(cost, () => settings);
  refresh();
  cost.setBudget({ id: 'remote', capUsd: 1 });
  settings.modelPrices.big = { promptPer1M: 1, completionPer1M: 1 };
  refresh();
  assert.deepEqual([cost.listBudgets().length, cost.getPrices()], [2, settings.modelPrices]);
  // The settings object is changed in place, so the refresher has to notice new content, not a new
  // reference. Registering the saved budgets again drops `remote`.
  settings.budgets[0]!.capUsd = 2;
  refresh();
  assert.deepEqual(cost.listBudgets(), settings.budgets);
});

test('the feed counts every token of a run once, on the day the run began', () => {
  const run = (runId: string, changes?: Partial<AgentRunRecord>): AgentRunRecord => ({
    runId,
    sessionId: 's',
    startedAt: NOW,
    status: 'completed',
    model: 'big',
    promptTokens: 1,
    completionTokens: 0,
    lastTotalTokens: 0,
    usageEvents: 0,
    ...changes,
  });
  // Without tokens there is nothing to record yet, but the feed starts following the run.
  const long = run('long', { status: 'running', model: undefined, promptTokens: 0 });
  const runs = [long, run('old', { startedAt: NOW - DAY_MS, promptTokens: 7 })];
  let isReadable = true;
  const cost = createCost();
  const ledger: RunSource = {
    // Ignoring the offset works only while there are fewer runs than one page of 1000; a full page
    // would be asked for again.
    listRuns: ({ limit }) => (isReadable ? runs.slice(0, limit) : []),
    getRun: (id) => ({ run: runs.find(({ runId }) => runId === id)! }),
  };
  const feed = new CostFeed(cost, ledger);
  const tokensAfter = (change: () => unknown) => {
    change();
    feed.pass();
    return cost.summarize().promptTokens;
  };
  assert.equal(
    tokensAfter(() => {}),
    0,
  );
  assert.equal(
    tokensAfter(() => Object.assign(long, { model: 'big', promptTokens: 1000 })),
    1000,
  );
  // An empty listing must not make the feed forget what it counted, or the next pass would add the
  // 1000 again.
  assert.equal(
    tokensAfter(() => (isReadable = false)),
    1000,
  );
  assert.equal(
    tokensAfter(() => (isReadable = true)),
    1000,
  );
  // A hundred newer runs push `long` out of the newest 100; it is followed further because it was
  // still running.
  assert.equal(
    tokensAfter(() => runs.unshift(...Array.from({ length: 100 }, (_, index) => run(`r${index}`)))),
    1100,
  );
  // Only the increase counts: 3000 - 1000 = 2000 on top of 1100.
  assert.equal(
    tokensAfter(() => Object.assign(long, { status: 'completed', promptTokens: 3000 })),
    3100,
  );
  assert.equal(
    tokensAfter(() => {}),
    3100,
  );
  // An empty service and a new feed reach the same month: 3000 + 100 + yesterday's 7.
  const restarted = createCost();
  new CostFeed(restarted, ledger).pass();
  for (const { promptTokens } of [cost, restarted].map((each) => each.summarize({ period: 'monthly' })))
    assert.equal(promptTokens, 3107);
});

test('a restart counts all runs of a busy month again', (t) => {
  const ledger = new AgentRunLedger({ filePath: join(temporaryDirectory(t), 'runs.sqlite') });
  t.after(() => ledger.close());
  // At 1000 runs a page, the first pass needs three pages.
  for (let n = 0; n < 2100; n++) {
    ledger.startRun({ runId: `r${n}`, sessionId: 's' });
    ledger.recordUsage(`r${n}`, { model: 'big', promptTokens: 1 });
  }
  const cost = new CostBudgetService();
  const feed = new CostFeed(cost, ledger);
  feed.pass();
  // The second pass must add nothing.
  feed.pass();
  assert.equal(cost.summarize({ period: 'monthly' }).promptTokens, 2100);
});
