import { type MetricPoint, metricsOf } from './MetricPoint.ts';
import { Trend } from './Trend.ts';

const FIRST_CAPACITY = 64;
/** A new point spoils the trend of its own block only, so a slope costs a few hundred steps, not 10,000. */
const BLOCK_SLOTS = 128;

/** Both bounds belong to the window; a missing one does not limit it. */
export interface TimeWindow {
  sinceMs?: number;
  untilMs?: number;
}

interface Column {
  values: Float64Array;
  /** 1 where the point carried the metric. NaN cannot stand for a gap, since it is a value. */
  known: Uint8Array;
  blockTrends: (Trend | undefined)[];
}

/**
 * The newest points of one host in the order of their arrival: a ring with one column a metric. Millions of
 * points as objects would take three times the memory and stop the event loop for every garbage collection.
 */
export class HostSeries {
  readonly #limit: number;
  readonly #columns = new Map<string, Column>();
  /** Every dashboard state asks for the slopes of all hosts, of which only one has changed. */
  readonly #slopes = new Map<string, number | undefined>();
  #times: Float64Array = new Float64Array(0);
  #oldest = 0;
  #length = 0;
  #latest: MetricPoint;

  constructor(first: MetricPoint, limit: number) {
    this.#limit = limit;
    this.#latest = first;
    this.append(first);
  }

  get latest(): MetricPoint {
    return this.#latest;
  }

  /** The time between the oldest and the latest point, also when the clock was set back in between. */
  get spanMs(): number {
    return Math.abs(this.#latest.at - this.#times[this.#oldest]!);
  }

  append(point: MetricPoint): void {
    const slot = this.#takeSlot();
    this.#times[slot] = point.at;
    for (const { known, blockTrends } of this.#columns.values()) {
      known[slot] = 0;
      blockTrends[Math.floor(slot / BLOCK_SLOTS)] = undefined;
    }
    for (const [metric, value] of metricsOf(point)) {
      const column = this.#columns.get(metric) ?? this.#addColumn(metric);
      column.values[slot] = value;
      column.known[slot] = 1;
    }
    this.#latest = point;
    this.#slopes.clear();
  }

  points(window?: TimeWindow): MetricPoint[] {
    return this.#slotsIn(window).map((slot) => {
      const point: MetricPoint = { host: this.#latest.host, at: this.#times[slot]! };
      for (const [metric, { values, known }] of this.#columns) if (known[slot]) point[metric] = values[slot];
      return point;
    });
  }

  values(metric: string, window?: TimeWindow): { at: number; value: number }[] {
    const column = this.#columns.get(metric);
    if (!column) return [];
    return this.#slotsIn(window)
      .filter((slot) => column.known[slot])
      .map((slot) => ({ at: this.#times[slot]!, value: column.values[slot]! }));
  }

  /** The mean of the latest `spanMs`; absent when that time was not watched, or only with pauses above `pauseMs`. */
  latestMean(metric: string, spanMs: number, pauseMs: number): number | undefined {
    const column = this.#columns.get(metric);
    if (!column || this.#latest[metric] === undefined) return undefined;
    let [sum, count, lastAt] = [0, 0, this.#latest.at];
    for (let step = this.#length - 1; step >= 0; step--) {
      const slot = this.#slotAt(step);
      if (!column.known[slot]) continue;
      const at = this.#times[slot]!;
      if (Math.abs(lastAt - at) > pauseMs) return undefined;
      lastAt = at;
      sum += column.values[slot]!;
      count++;
      if (Math.abs(this.#latest.at - at) >= spanMs) return sum / count;
    }
    return undefined;
  }

  /** The value that the metric had so long before the latest point. */
  valueBefore(metric: string, ageMs: number): number | undefined {
    const column = this.#columns.get(metric);
    if (!column) return undefined;
    // Halving, since a state asks for all hosts. Points from before the clock was set back may mislead it for a while.
    let [older, newer] = [-1, this.#length];
    while (newer - older > 1) {
      const middle = (older + newer) >> 1;
      if (this.#latest.at - this.#times[this.#slotAt(middle)]! >= ageMs) older = middle;
      else newer = middle;
    }
    while (older >= 0 && !column.known[this.#slotAt(older)]) older--;
    return older < 0 ? undefined : column.values[this.#slotAt(older)];
  }

  /** The least-squares slope in the metric's unit a day. */
  slopePerDay(metric: string, window?: TimeWindow): number | undefined {
    if (!window)
      return this.#slopes.getOrInsertComputed(metric, () => this.#wholeTrend(metric).slopePerDay());
    const trend = new Trend();
    for (const { at, value } of this.values(metric, window)) trend.add(at, value);
    return trend.slopePerDay();
  }

  #wholeTrend(metric: string): Trend {
    const trend = new Trend();
    const column = this.#columns.get(metric);
    if (!column) return trend;
    for (let block = 0; block * BLOCK_SLOTS < this.#length; block++) {
      column.blockTrends[block] ??= this.#blockTrend(column, block);
      trend.merge(column.blockTrends[block]!);
    }
    return trend;
  }

  #blockTrend({ values, known }: Column, block: number): Trend {
    const trend = new Trend();
    const end = Math.min((block + 1) * BLOCK_SLOTS, this.#length);
    for (let slot = block * BLOCK_SLOTS; slot < end; slot++) {
      if (known[slot]) trend.add(this.#times[slot]!, values[slot]!);
    }
    return trend;
  }

  #slotsIn({ sinceMs = -Infinity, untilMs = Infinity }: TimeWindow = {}): number[] {
    return Array.from({ length: this.#length }, (_, step) => this.#slotAt(step)).filter(
      (slot) => this.#times[slot]! >= sinceMs && this.#times[slot]! <= untilMs,
    );
  }

  /** Where the point is that came so many after the oldest. */
  #slotAt(step: number): number {
    return (this.#oldest + step) % this.#length;
  }

  #takeSlot(): number {
    if (this.#length < this.#limit) {
      if (this.#length === this.#times.length) this.#grow();
      return this.#length++;
    }
    const slot = this.#oldest;
    this.#oldest = (slot + 1) % this.#limit;
    return slot;
  }

  #grow(): void {
    const times = this.#times;
    this.#times = new Float64Array(Math.min(this.#limit, Math.max(FIRST_CAPACITY, times.length * 2)));
    this.#times.set(times);
    for (const [metric, { values, known }] of this.#columns) {
      const larger = this.#addColumn(metric);
      larger.values.set(values);
      larger.known.set(known);
    }
  }

  #addColumn(metric: string): Column {
    const capacity = this.#times.length;
    const column = { values: new Float64Array(capacity), known: new Uint8Array(capacity), blockTrends: [] };
    this.#columns.set(metric, column);
    return column;
  }
}
