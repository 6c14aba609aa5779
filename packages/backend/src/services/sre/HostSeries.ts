import { DAY_MS } from '../../util/DAY_MS.ts';
import { type MetricPoint, metricsOf } from './MetricPoint.ts';

const FIRST_CAPACITY = 64;
const MIN_TREND_POINTS = 3;

/** Both bounds belong to the window; a missing one does not limit it. */
export interface TimeWindow {
  sinceMs?: number;
  untilMs?: number;
}

interface Column {
  values: Float64Array;
  /** 1 where the point carried the metric. NaN cannot stand for a gap, since it is a value. */
  known: Uint8Array;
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

  append(point: MetricPoint): void {
    const slot = this.#takeSlot();
    this.#times[slot] = point.at;
    for (const { known } of this.#columns.values()) known[slot] = 0;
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

  /** The least-squares slope in the metric's unit a day. */
  slopePerDay(metric: string, window?: TimeWindow): number | undefined {
    if (window) return this.#fitSlope(metric, window);
    if (!this.#slopes.has(metric)) this.#slopes.set(metric, this.#fitSlope(metric, {}));
    return this.#slopes.get(metric);
  }

  /**
   * One pass that allocates nothing. Measuring from the first point keeps the sums small, and gives a flat
   * series a slope of exactly 0, where rounding would otherwise forecast a full disk every other time.
   */
  #fitSlope(metric: string, { sinceMs = -Infinity, untilMs = Infinity }: TimeWindow): number | undefined {
    const column = this.#columns.get(metric);
    if (!column) return undefined;
    const { values, known } = column;
    const times = this.#times;
    const length = this.#length;
    let count = 0;
    let firstAt = 0;
    let firstValue = 0;
    let sumX = 0;
    let sumY = 0;
    let sumXX = 0;
    let sumXY = 0;
    for (let step = 0, slot = this.#oldest; step < length; step++, slot++) {
      if (slot === length) slot = 0;
      const at = times[slot]!;
      if (!known[slot] || at < sinceMs || at > untilMs) continue;
      if (count++ === 0) {
        firstAt = at;
        firstValue = values[slot]!;
      }
      const x = at - firstAt;
      const y = values[slot]! - firstValue;
      sumX += x;
      sumY += y;
      sumXX += x * x;
      sumXY += x * y;
    }
    if (count < MIN_TREND_POINTS) return undefined;
    const slope = ((count * sumXY - sumX * sumY) * DAY_MS) / (count * sumXX - sumX * sumX);
    return Number.isFinite(slope) ? slope : undefined;
  }

  #slotsIn({ sinceMs = -Infinity, untilMs = Infinity }: TimeWindow = {}): number[] {
    return Array.from({ length: this.#length }, (_, step) => (this.#oldest + step) % this.#length).filter(
      (slot) => this.#times[slot]! >= sinceMs && this.#times[slot]! <= untilMs,
    );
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
    const column = { values: new Float64Array(capacity), known: new Uint8Array(capacity) };
    this.#columns.set(metric, column);
    return column;
  }
}
