import { DAY_MS } from '@tovrel/shared/util/durations.ts';

const MONTH_WINDOW_DAYS = 31;

export interface TokenCounts {
  promptTokens: number;
  completionTokens: number;
}

/** What one model used for one profile. */
export interface ModelUsage extends TokenCounts {
  model: string;
  profileId?: string;
}

/**
 * Token sums by UTC day, model and profile. Every window is made of whole days, so the sums tell as much as
 * the single calls would, and a year of use takes a few hundred records however busy it was.
 */
export class DailyUsage {
  readonly #days = new Map<number, Map<string, ModelUsage & { arrival: number }>>();
  #arrivals = 0;

  add(at: number, usage: ModelUsage): void {
    const sums = this.#days.getOrInsertComputed(dayOf(at), () => new Map());
    const key = JSON.stringify([usage.model, usage.profileId]);
    const known = sums.get(key);
    if (known) addTokens(known, usage);
    else sums.set(key, { ...usage, arrival: this.#arrivals++ });
  }

  /** The sums of the day of `at`, or of the 31 days from the first of its month, as they first arrived. */
  within(period: string, at: number): ModelUsage[] {
    const isDaily = period === 'daily';
    const first = dayOf(isDaily ? at : new Date(at).setUTCDate(1));
    return Array.from({ length: isDaily ? 1 : MONTH_WINDOW_DAYS }, (_, offset) => first + offset)
      .flatMap((day) => [...(this.#days.get(day)?.values() ?? [])])
      .sort((a, b) => a.arrival - b.arrival);
  }
}

export function addTokens(total: TokenCounts, more: TokenCounts): void {
  total.promptTokens += more.promptTokens;
  total.completionTokens += more.completionTokens;
}

function dayOf(at: number): number {
  return Math.floor(at / DAY_MS);
}
