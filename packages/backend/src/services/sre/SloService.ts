import type { SloEvaluation } from '@tovrel/shared/observability/observability.ts';
import { present } from '../../util/present.ts';
import { shortId } from '../../util/shortId.ts';

const DEFAULT_FAST_BURN_THRESHOLD = 2;
/** 1 - 0.999 is not exactly 0.001; without rounding, an objective right at its threshold could burn fast. */
const BURN_RATE_DIGITS = 10;

export interface SloDefinition {
  id: string;
  name: string;
  /** The share of events that must be good: 0.999 for 99.9%. */
  target: number;
  windowMs: number;
  /** The burn rate above which the objective burns fast. */
  fastBurnThreshold?: number;
  createdAt: number;
}

export interface EventCounts {
  good: number;
  total: number;
}

export interface SloEventSource {
  count(sloId: string, sinceMs: number, untilMs: number): EventCounts | Promise<EventCounts>;
}

const fold = (name: string) => name.trim().toLowerCase();

/** Service-level objectives, and how fast each of them burns its error budget. */
export class SloService {
  readonly #source: SloEventSource;
  readonly #now: () => number;
  readonly #objectives = new Map<string, SloDefinition>();

  constructor({ source, now = Date.now }: { source: SloEventSource; now?: () => number }) {
    this.#source = source;
    this.#now = now;
  }

  /** Updates the objective with that id or, without an id, with exactly that name; else creates one. */
  upsert(definition: Omit<SloDefinition, 'id' | 'createdAt'> & { id?: string }): SloDefinition {
    const existing = definition.id
      ? this.#objectives.get(definition.id)
      : this.list().find(({ name }) => name === definition.name);
    if (!existing) validate(definition);
    const stored = {
      ...existing,
      ...present(definition),
      id: existing?.id ?? (definition.id || shortId('slo')),
      createdAt: existing?.createdAt ?? this.#now(),
    };
    this.#objectives.set(stored.id, stored);
    return stored;
  }

  remove(idOrName: string): boolean {
    const objective = this.get(idOrName);
    return objective !== undefined && this.#objectives.delete(objective.id);
  }

  list(): SloDefinition[] {
    return [...this.#objectives.values()];
  }

  /** A name is found in any case and with blanks around it. */
  get(idOrName: string): SloDefinition | undefined {
    return this.#objectives.get(idOrName) ?? this.list().find(({ name }) => fold(name) === fold(idOrName));
  }

  async evaluate(idOrName: string): Promise<SloEvaluation> {
    const objective = this.get(idOrName);
    if (!objective) throw new Error(`no SLO "${idOrName}"`);
    return this.#evaluate(objective);
  }

  async evaluateAll(): Promise<SloEvaluation[]> {
    const evaluations: SloEvaluation[] = [];
    for (const objective of this.#objectives.values()) evaluations.push(await this.#evaluate(objective));
    return evaluations;
  }

  /** Counts the window as one day. A budget that burns no faster than it refills is never spent. */
  daysToBudgetExhaustion({ burnRate, errorBudgetRemaining }: SloEvaluation): number | undefined {
    if (burnRate === undefined || errorBudgetRemaining === undefined || burnRate <= 1) return undefined;
    return errorBudgetRemaining / burnRate;
  }

  async #evaluate({ id, target, windowMs, fastBurnThreshold }: SloDefinition): Promise<SloEvaluation> {
    const at = this.#now();
    const { good, total } = await this.#source.count(id, at - windowMs, at);
    const evaluation: SloEvaluation = { sloId: id, total, good, fastBurning: false, at };
    if (total <= 0) return evaluation;
    const sli = good / total;
    if (target >= 1) return { ...evaluation, sli };
    const burnRate = Number(((1 - sli) / (1 - target)).toPrecision(BURN_RATE_DIGITS));
    return {
      ...evaluation,
      sli,
      burnRate,
      errorBudgetRemaining: Math.max(0, 1 - burnRate),
      fastBurning: burnRate > (fastBurnThreshold ?? DEFAULT_FAST_BURN_THRESHOLD),
    };
  }
}

function validate({ target, windowMs }: Pick<SloDefinition, 'target' | 'windowMs'>): void {
  if (!(target > 0 && target < 1)) {
    throw new Error('SLO target must be a fraction between 0 and 1 (e.g. 0.999 for 99.9%)');
  }
  if (!(windowMs > 0)) throw new Error('SLO windowMs must be positive');
}
