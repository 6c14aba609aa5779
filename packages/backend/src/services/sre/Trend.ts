import { DAY_MS } from '@tovrel/shared/util/durations.ts';

const MIN_POINTS = 3;

/**
 * The sums of a least-squares line through values over time, in whatever order they come. Measuring from the
 * first point keeps the sums small and gives a flat series a slope of exactly 0, where rounding would
 * otherwise forecast a full disk every other time.
 */
export class Trend {
  #count = 0;
  #originAt = 0;
  #originValue = 0;
  #sumX = 0;
  #sumY = 0;
  #sumXX = 0;
  #sumXY = 0;

  add(at: number, value: number): void {
    this.#addAt(at, value, 1);
  }

  /** Takes in all points of another trend: as if they lay at its origin, plus their distances from there. */
  merge(other: Trend): void {
    if (other.#count === 0) return;
    this.#addAt(other.#originAt, other.#originValue, other.#count);
    const x = other.#originAt - this.#originAt;
    const y = other.#originValue - this.#originValue;
    this.#sumX += other.#sumX;
    this.#sumY += other.#sumY;
    this.#sumXX += other.#sumXX + 2 * x * other.#sumX;
    this.#sumXY += other.#sumXY + x * other.#sumY + y * other.#sumX;
  }

  /** Needs three points at two different times. */
  slopePerDay(): number | undefined {
    if (this.#count < MIN_POINTS) return undefined;
    const covariance = this.#count * this.#sumXY - this.#sumX * this.#sumY;
    const variance = this.#count * this.#sumXX - this.#sumX * this.#sumX;
    const slope = (covariance * DAY_MS) / variance;
    return Number.isFinite(slope) ? slope : undefined;
  }

  #addAt(at: number, value: number, count: number): void {
    if (this.#count === 0) {
      this.#originAt = at;
      this.#originValue = value;
    }
    const x = at - this.#originAt;
    const y = value - this.#originValue;
    this.#count += count;
    this.#sumX += count * x;
    this.#sumY += count * y;
    this.#sumXX += count * x * x;
    this.#sumXY += count * x * y;
  }
}
