import type { AgentRunRecord } from '@tovrel/shared/chat/agentRuns.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import type { CostBudgetService } from './CostBudgetService.ts';

export const COST_FEED_INTERVAL_MS = 60_000;
const NEWEST_RUNS = 100;
const PAGE_SIZE = 1000;
/** The longest time that a budget looks back. */
const MONTH_MS = 31 * DAY_MS;

export interface RunSource {
  /** The newest start first. */
  listRuns(filter: { limit: number; offset?: number }): AgentRunRecord[];
  getRun(runId: string): { run: AgentRunRecord } | undefined;
}

/** Carries the tokens of agent runs over to the cost service: each token once, on the day its run began. */
export class CostFeed {
  readonly #cost: CostBudgetService;
  readonly #runs: RunSource;
  /** The newest runs and those still going, as they stood at the last pass. */
  readonly #counted = new Map<string, AgentRunRecord>();

  constructor(cost: CostBudgetService, runs: RunSource) {
    this.#cost = cost;
    this.#runs = runs;
  }

  pass(): void {
    const isFirst = this.#counted.size === 0;
    const newest = isFirst ? this.#listMonth() : this.#runs.listRuns({ limit: NEWEST_RUNS });
    // A ledger that cannot be read lists nothing. Forgetting the runs now would count them again next time.
    if (newest.length === 0) return;
    const followed = new Map(newest.map((run) => [run.runId, run]));
    for (const counted of this.#counted.values()) {
      if (counted.status !== 'running' || followed.has(counted.runId)) continue;
      followed.set(counted.runId, this.#runs.getRun(counted.runId)?.run ?? counted);
    }
    for (const run of followed.values()) this.#countIncrease(run);
    for (const runId of this.#counted.keys()) if (!followed.has(runId)) this.#counted.delete(runId);
  }

  /** With fewer runs, a restart would give a spent budget back. */
  #listMonth(): AgentRunRecord[] {
    const runs: AgentRunRecord[] = [];
    while (true) {
      const page = this.#runs.listRuns({ limit: PAGE_SIZE, offset: runs.length });
      runs.push(...page);
      if (page.length < PAGE_SIZE || page.at(-1)!.startedAt < Date.now() - MONTH_MS) return runs;
    }
  }

  #countIncrease(run: AgentRunRecord): void {
    const before = this.#counted.get(run.runId);
    const promptTokens = run.promptTokens - (before?.promptTokens ?? 0);
    const completionTokens = run.completionTokens - (before?.completionTokens ?? 0);
    if (promptTokens > 0 || completionTokens > 0) {
      if (!run.model) return;
      this.#cost.record({ model: run.model, promptTokens, completionTokens, at: run.startedAt });
    }
    this.#counted.set(run.runId, { ...run });
  }
}
