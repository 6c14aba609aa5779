import type {
  BudgetAction,
  BudgetStatus,
  ModelSpend,
  SpendSummary,
} from '@tovrel/shared/observability/observability.ts';
import type { CostBudget, ModelPrice } from '@tovrel/shared/settings/settings.ts';
import { asFiniteNumber, asString } from '@tovrel/shared/util/looseJson.ts';
import { requireShortText } from '../../util/text/requireShortText.ts';
import { addTokens, DailyUsage, type TokenCounts } from './DailyUsage.ts';

const DEFAULT_PRICE: ModelPrice = { promptPer1M: 0, completionPer1M: 0 };
const DEFAULT_WARN_AT = 0.8;
const TOKENS_PER_PRICE = 1_000_000;
const STRICTEST_FIRST: readonly BudgetAction[] = ['deny', 'throttle', 'warn'];

/** By model id; the entry "default" prices every model that has none of its own. */
export type PriceTable = Record<string, ModelPrice>;

export interface UsageEvent extends Partial<TokenCounts> {
  model: string;
  /** Now, unless given. */
  at?: number;
  profileId?: string;
}

/** A budget without a period is a daily one. */
export type BudgetDefinition = Omit<CostBudget, 'period'> & Partial<CostBudget>;

export interface SpendQuery {
  /** The time whose day or month is meant; now, unless given. */
  at?: number;
  model?: string;
  profileId?: string;
}

/**
 * Prices the tokens that models used and rates that spend against budgets. It keeps tokens, not dollars, so a
 * new price also holds for the past. It only reports: holding a run back is up to whoever asks.
 */
export class CostBudgetService {
  readonly #now: () => number;
  readonly #usage = new DailyUsage();
  readonly #budgets = new Map<string, CostBudget>();
  #prices = new Map<string, ModelPrice>();

  constructor({ prices, now = Date.now }: { prices?: PriceTable; now?: () => number } = {}) {
    this.#now = now;
    this.setPrices(prices);
  }

  setPrices(prices: PriceTable = {}): void {
    this.#prices = new Map(Object.entries(prices));
  }

  getPrices(): PriceTable {
    return structuredClone(Object.fromEntries(this.#prices));
  }

  hasPrice(model: string): boolean {
    return this.#prices.has(model) || this.#prices.has('default');
  }

  priceFor(model: string): ModelPrice {
    return this.#prices.get(model) ?? this.#prices.get('default') ?? DEFAULT_PRICE;
  }

  /** Stores the usage and answers its cost in dollars. */
  record(event: UsageEvent): number {
    if (!asString(event.model)) throw new Error('usage event needs a model');
    this.#usage.add(asFiniteNumber(event.at) ?? this.#now(), {
      model: requireShortText(event.model, 'The model id'),
      profileId: requireShortText(asString(event.profileId) ?? '', 'The profile id') || undefined,
      ...tokensOf(event),
    });
    return this.estimate(event);
  }

  estimate(event: UsageEvent): number {
    const { promptTokens, completionTokens } = tokensOf(event);
    const { promptPer1M, completionPer1M } = this.priceFor(event.model);
    return (
      (promptTokens / TOKENS_PER_PRICE) * promptPer1M +
      (completionTokens / TOKENS_PER_PRICE) * completionPer1M
    );
  }

  /** Any period but "daily" is the month. */
  summarize({ period, at, model, profileId }: SpendQuery & { period?: string } = {}): SpendSummary {
    const spends = new Map<string, ModelSpend>();
    for (const usage of this.#usage.within(period ?? 'daily', asFiniteNumber(at) ?? this.#now())) {
      if (!covers({ model, profileId }, usage)) continue;
      const unspent = { model: usage.model, usd: 0, promptTokens: 0, completionTokens: 0 };
      addTokens(spends.getOrInsert(usage.model, unspent), usage);
    }
    const summary = { totalUsd: 0, promptTokens: 0, completionTokens: 0, byModel: [...spends.values()] };
    for (const spend of summary.byModel) {
      spend.usd = this.estimate(spend);
      summary.totalUsd += spend.usd;
      addTokens(summary, spend);
    }
    summary.byModel.sort((a, b) => b.usd - a.usd);
    return summary;
  }

  setBudget(budget: BudgetDefinition): void {
    if (!asString(budget.id)) throw new Error('budget needs an id');
    if ((asFiniteNumber(budget.capUsd) ?? 0) <= 0) throw new Error(`budget ${budget.id} capUsd must be > 0`);
    this.#budgets.set(budget.id, { ...budget, period: budget.period ?? 'daily' });
  }

  removeBudget(id: string): boolean {
    return this.#budgets.delete(id);
  }

  clearBudgets(): void {
    this.#budgets.clear();
  }

  listBudgets(): CostBudget[] {
    return [...this.#budgets.values()].sort((a, b) => a.id.localeCompare(b.id));
  }

  budgetStatus(budget: CostBudget, at?: number): BudgetStatus {
    const { period, model, profileId, capUsd } = budget;
    const spentUsd = this.summarize({ period, model, profileId, at }).totalUsd;
    const ratio = spentUsd / capUsd;
    return { budget, spentUsd, capUsd, ratio, action: actionAt(ratio, budget) };
  }

  /** The status of every budget that covers such a run, and the strictest of their actions. */
  check(run: SpendQuery = {}): { action: BudgetAction; statuses: BudgetStatus[] } {
    const statuses = [...this.#budgets.values()]
      .filter((budget) => covers(budget, run))
      .map((budget) => this.budgetStatus(budget, run.at));
    const action = STRICTEST_FIRST.find((strict) => statuses.some((status) => status.action === strict));
    return { action: action ?? 'ok', statuses };
  }
}

function covers({ model, profileId }: SpendQuery, usage: SpendQuery): boolean {
  return (!model || model === '*' || model === usage.model) && (!profileId || profileId === usage.profileId);
}

function actionAt(ratio: number, { overAction, warnAt }: CostBudget): BudgetAction {
  if (ratio >= 1) return overAction === 'deny' ? 'deny' : 'throttle';
  return ratio >= (warnAt ?? DEFAULT_WARN_AT) ? 'warn' : 'ok';
}

function tokensOf({ promptTokens, completionTokens }: UsageEvent): TokenCounts {
  const count = (tokens: unknown) => Math.max(0, asFiniteNumber(tokens) ?? 0);
  return { promptTokens: count(promptTokens), completionTokens: count(completionTokens) };
}
