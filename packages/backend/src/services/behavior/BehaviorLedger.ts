/*
 * Collects agent runs in memory and compares those of the last 24 hours with a baseline from the
 * days before. Runs come in one at a time, and both windows are filtered from the same list
 * whenever a comparison is asked for, so nothing has to be kept up to date in between. Detection
 * builds the baseline anew and applies its checks independently, so one call may report several
 * deviations.
 */
import type { AgentRunRecord } from '@tovrel/shared/chat/agentRuns.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { mean } from '@tovrel/shared/util/statistics.ts';

const BASELINE_DAYS = 14;
/** Far more runs than a baseline's two weeks hold; beyond it the oldest goes. */
const MAX_EVENTS = 50_000;
/** One failed run alone is no spike. */
const MIN_RUNS_FOR_ERROR_SPIKE = 2;

/** One run of the agent. */
export interface BehaviorEvent {
  /**
   * In milliseconds, on the same clock as the ledger's now().
   */
  at: number;
  sessionId: string;
  model?: string;
  status: string;
  promptTokens: number;
  completionTokens: number;
}

export interface BehaviorBaseline {
  runsPerDay: number;
  tokensPerRun: number;
  /**
   * A share from 0 to 1, as are the values of an error spike.
   */
  errorRate: number;
  models: string[];
  totalRuns: number;
  windowDays: number;
}

export interface BehaviorDeviation {
  kind: 'run-spike' | 'token-blowout' | 'error-spike' | 'unusual-model';
  message: string;
  /** A model's name for "unusual-model", whose baseline is a list of names with commas. */
  value: number | string;
  baseline: number | string;
  at: number;
}

/**
 * The two factors multiply the baseline, while errorSpikeDelta is added to its error rate: with
 * 0.3, a baseline of 0.5 is exceeded above 0.8.
 */
export interface DeviationLimits {
  runSpikeFactor?: number;
  tokenBlowoutFactor?: number;
  errorSpikeDelta?: number;
}

/** Watches the agent itself: how its runs of the last 24 hours differ from those of the days before. */
export class BehaviorLedger {
  readonly #now: () => number;
  /**
   * In order of arrival, which need not be the order of time.
   */
  #events: BehaviorEvent[] = [];

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  ingest(event: BehaviorEvent): void {
    // push() returns the new length, so the list drops its first entry as soon as it exceeds the
    // limit. That is the one that arrived first, whatever its time.
    if (this.#events.push(event) > MAX_EVENTS) this.#events.shift();
  }

  ingestRecord({
    startedAt,
    sessionId,
    model,
    status,
    promptTokens,
    completionTokens,
  }: AgentRunRecord): void {
    this.ingest({
      at: startedAt,
      sessionId,
      ...(model && { model }),
      status,
      promptTokens,
      completionTokens,
    });
  }

  eventsIn(sinceMs: number): BehaviorEvent[] {
    // The start is included and there is no upper end, so a run dated after now counts as well.
    return this.#events.filter(({ at }) => at >= sinceMs);
  }

  /** Leaves the last 24 hours out of the window, yet divides by all of its days. */
  baseline(windowDays = BASELINE_DAYS): BehaviorBaseline {
    const now = this.#now();
    // The strict comparison matches the inclusive start of today's window: a run exactly 24 hours
    // old counts as today's and not in both.
    const runs = this.eventsIn(now - windowDays * DAY_MS).filter(({ at }) => at < now - DAY_MS);
    return {
      runsPerDay: runs.length / windowDays,
      tokensPerRun: runs.length > 0 ? mean(runs.map(tokensOf)) : 0,
      errorRate: errorRateOf(runs),
      models: modelsOf(runs),
      totalRuns: runs.length,
      windowDays,
    };
  }

  detect(limits: DeviationLimits = {}): BehaviorDeviation[] {
    const { runSpikeFactor = 3, tokenBlowoutFactor = 5, errorSpikeDelta = 0.3 } = limits;
    const at = this.#now();
    const today = this.eventsIn(at - DAY_MS);
    const { runsPerDay, tokensPerRun, errorRate, models } = this.baseline();
    const found: BehaviorDeviation[] = [];

    // Without a baseline the limit would be 0 and the first run would already count as a spike.
    if (runsPerDay > 0 && today.length > runsPerDay * runSpikeFactor) {
      const message = `unusual activity: ${today.length} runs today vs baseline ${runsPerDay.toFixed(1)}/day`;
      found.push({ kind: 'run-spike', message, value: today.length, baseline: runsPerDay, at });
    }

    // Takes the first run to arrive that is over the limit, not the largest, so there is at most
    // one such deviation per call. With an average of 0 nearly every run would match, which is why
    // the next condition asks for a baseline.
    const blowout = today.find((run) => tokensOf(run) > tokensPerRun * tokenBlowoutFactor);
    if (tokensPerRun > 0 && blowout) {
      const value = tokensOf(blowout);
      const message = `token blowout in session ${blowout.sessionId}: ${value} tokens vs baseline ${Math.round(tokensPerRun)}`;
      // Carries the time of the run itself, unlike the other kinds, which carry the time of
      // detection.
      found.push({ kind: 'token-blowout', message, value, baseline: tokensPerRun, at: blowout.at });
    }

    const rateToday = errorRateOf(today);
    // This check works without a baseline, whose error rate is then 0: one failure in two runs
    // gives 0.5, above the default 0.3.
    if (today.length >= MIN_RUNS_FOR_ERROR_SPIKE && rateToday > errorRate + errorSpikeDelta) {
      const message = `error spike: ${percent(rateToday)} of runs failed today vs baseline ${percent(errorRate)}`;
      found.push({ kind: 'error-spike', message, value: rateToday, baseline: errorRate, at });
    }

    for (const model of modelsOf(today)) {
      // With no known models every model would be unusual, so none is reported.
      if (models.length === 0 || models.includes(model)) continue;
      const message = `unusual model in use: ${model} (baseline: ${models.join(', ')})`;
      found.push({ kind: 'unusual-model', message, value: model, baseline: models.join(','), at });
    }
    return found;
  }

  size(): number {
    return this.#events.length;
  }

  clear(): void {
    this.#events = [];
  }
}

const percent = (rate: number) => `${Math.round(rate * 100)}%`;

const tokensOf = (run: BehaviorEvent) => run.promptTokens + run.completionTokens;

function errorRateOf(runs: BehaviorEvent[]): number {
  // Avoids 0 / 0, whose NaN would make comparisons false and spoil the baseline.
  if (runs.length === 0) return 0;
  // Looks for the words anywhere in the status and in any case, so "Failed" and "aborted" both
  // count.
  return runs.filter(({ status }) => /fail|error|aborted/i.test(status)).length / runs.length;
}

function modelsOf(runs: BehaviorEvent[]): string[] {
  // The empty array makes flatMap drop runs without a model; the set keeps the order of first
  // appearance.
  return [...new Set(runs.flatMap(({ model }) => model || []))];
}
