/*
 * Checks the way from typed texts back to stored settings for channels, costs and accounts. Rows
 * mostly come from the `to…` functions, so their defaults are tested along with the trimming and
 * dropping done by the `from…` functions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  fromAccountDrafts,
  fromChannelDraft,
  fromCostDraft,
  toAccountDraft,
  toBudgetDraft,
  toChannelDraft,
} from './drafts.ts';

test('a channel keeps only what its present type uses', () => {
  const row = {
    ...toChannelDraft({ id: ' a ', type: 'slack' }),
    chatId: '7',
    webhookUrl: 'u',
    smtpPort: 'x',
    smtpTo: 'a@b,\nc@d, ',
  };
  // The name is the trimmed id, as none was typed.
  const common = { id: 'a', name: 'a', enabled: true };
  assert.deepEqual(fromChannelDraft(row), { ...common, type: 'slack' });
  assert.deepEqual(fromChannelDraft({ ...row, type: 'smtp', minSeverity: 'critical' }), {
    ...common,
    type: 'smtp',
    minSeverity: 'critical',
    smtp: { host: '', port: 587, secure: false, from: '', to: ['a@b', 'c@d'] },
  });
});

test('prices keep every model, and a budget keeps its profile', () => {
  const price = (model: string, promptPer1M: string) => ({ model, promptPer1M, completionPer1M: 'abc' });
  // The two rows for "m" become one, with the later price in the earlier place. A `warnAt` of 2 is
  // out of range and dropped.
  const { modelPrices, budgets } = fromCostDraft({
    prices: [price('m', '1'), price('__proto__', '2'), price(' m ', '$2,5 / 1M'), price(' ', '4')],
    budgets: [
      toBudgetDraft({ id: 'b', capUsd: 5, warnAt: 2, profileId: 'p' }),
      toBudgetDraft({ id: 'no cap' }),
    ],
  });
  // Compared as entries because `__proto__` written in an object literal would set the prototype
  // instead of a key.
  assert.deepEqual(
    Object.entries(modelPrices).map(([model, { promptPer1M, completionPer1M }]) => [
      model,
      promptPer1M,
      completionPer1M,
    ]),
    [
      ['m', 2.5, 0],
      ['__proto__', 2, 0],
    ],
  );
  assert.deepEqual(budgets, [
    { id: 'b', model: '*', period: 'daily', capUsd: 5, overAction: 'throttle', profileId: 'p' },
  ]);
});

test('an account needs its id, and blank fields are absent', () => {
  assert.deepEqual(
    fromAccountDrafts([toAccountDraft({ id: 'a', accountId: ' 12 ' }), toAccountDraft({ id: 'b' })]),
    [{ id: 'a', provider: 'aws', name: '12', accountId: '12', enabled: true }],
  );
});
