import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { CostBudgetService } from '../../../cost/CostBudgetService.ts';
import type { ObservabilityHandle } from '../../../observability/createObservability.ts';
import { getCost } from './getCost.ts';

test('a model without a price does not pass for one that costs nothing', async () => {
  const cost = new CostBudgetService({ prices: { free: { promptPer1M: 0, completionPer1M: 0 } } });
  const { context } = createToolContext(createTerminalService(), {
    observability: { cost } as ObservabilityHandle,
  });
  cost.record({ model: 'free', promptTokens: 1 });
  assert.doesNotMatch(await getCost.run({ action: 'summary' }, context), /No price/);
  cost.record({ model: 'new', promptTokens: 1 });
  assert.match(
    await getCost.run({ action: 'summary' }, context),
    /\nNo price is set for new: counted as \$0\.$/,
  );
});
