import type { ModelSpend } from '@tovrel/shared/observability/observability.ts';
import { z } from 'zod';
import type { CostBudgetService } from '../../../cost/CostBudgetService.ts';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool } from './observabilityTool.ts';

export const getCostSchema = z.object({
  action: z
    .enum(['summary', 'check', 'list_budgets'])
    .describe('Summarise the spend, check a run against the budgets, or list the budgets'),
  period: z.enum(['daily', 'monthly']).optional().describe('The window of the summary; daily by default'),
  model: z.string().optional().describe('The model to filter by (summary) or to check (check)'),
  profileId: z.string().optional().describe('The profile to filter by (summary) or to check (check)'),
});

export const getCost = observabilityTool({
  name: 'get_cost',
  schema: getCostSchema,
  answer({ action, period, model, profileId }, { cost }) {
    if (action === 'summary') {
      const { totalUsd, byModel } = cost.summarize({ period, model, profileId });
      const lines = byModel.map(
        (spend) =>
          `  ${spend.model}: $${spend.usd.toFixed(4)} (${spend.promptTokens}in/${spend.completionTokens}out)`,
      );
      const heading = `Spend (${period ?? 'daily'}): $${totalUsd.toFixed(4)} total.`;
      return [heading, ...lines, ...noteUnpriced(cost, byModel)].join('\n');
    }
    if (action === 'check') {
      const verdict = cost.check({ model, profileId });
      const shares = verdict.statuses.map(({ budget, ratio }) => `${budget.id}=${Math.round(ratio * 100)}%`);
      const answer = `Budget check → ${verdict.action.toUpperCase()} (${shares.join(', ') || 'no matching budgets'}).`;
      // Without its price, a model spends no budget however much it is used.
      const { byModel } = cost.summarize({ period: 'monthly', model, profileId });
      return [answer, ...(shares.length > 0 ? noteUnpriced(cost, byModel) : [])].join('\n');
    }
    return linesOr(
      cost.listBudgets(),
      'No budgets configured.',
      (budget) =>
        `- ${budget.id}: ${budget.model ?? '*'}/${budget.profileId ?? '*'} ${budget.period} cap $${budget.capUsd}`,
    );
  },
});

function noteUnpriced(cost: CostBudgetService, spends: readonly ModelSpend[]): string[] {
  const unpriced = spends.map(({ model }) => model).filter((model) => !cost.hasPrice(model));
  return unpriced.length > 0 ? [`No price is set for ${unpriced.join(', ')}: counted as $0.`] : [];
}
