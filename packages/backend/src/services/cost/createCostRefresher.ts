import type { CostSettings } from '@tovrel/shared/settings/settings.ts';
import { whenChanged } from '../../util/whenChanged.ts';
import type { BudgetDefinition, CostBudgetService, PriceTable } from './CostBudgetService.ts';

/**
 * Answers the function that takes prices and budgets from the settings, or from `fixed` where that has them.
 * It runs at every settings write; budgets set through the gateway last until the saved budgets change.
 */
export function createCostRefresher(
  cost: CostBudgetService,
  readSettings: () => CostSettings,
  fixed: { modelPrices?: PriceTable; costBudgets?: BudgetDefinition[] } = {},
): () => void {
  const syncBudgets = whenChanged((budgets: BudgetDefinition[]) => {
    cost.clearBudgets();
    for (const budget of budgets) cost.setBudget(budget);
  });
  return () => {
    const { modelPrices, budgets } = readSettings();
    cost.setPrices(fixed.modelPrices ?? modelPrices);
    syncBudgets(fixed.costBudgets ?? budgets);
  };
}
