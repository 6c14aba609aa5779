import { z } from 'zod';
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
      const unpriced = byModel.map((spend) => spend.model).filter((name) => !cost.hasPrice(name));
      if (unpriced.length > 0) lines.push(`No price is set for ${unpriced.join(', ')}: counted as $0.`);
      return [`Spend (${period ?? 'daily'}): $${totalUsd.toFixed(4)} total.`, ...lines].join('\n');
    }
    if (action === 'check') {
      const verdict = cost.check({ model, profileId });
      const shares = verdict.statuses.map(({ budget, ratio }) => `${budget.id}=${Math.round(ratio * 100)}%`);
      return `Budget check → ${verdict.action.toUpperCase()} (${shares.join(', ') || 'no matching budgets'}).`;
    }
    return linesOr(
      cost.listBudgets(),
      'No budgets configured.',
      (budget) =>
        `- ${budget.id}: ${budget.model ?? '*'}/${budget.profileId ?? '*'} ${budget.period} cap $${budget.capUsd}`,
    );
  },
});
