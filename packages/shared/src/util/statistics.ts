export function sum(values: Iterable<number>): number {
  let total = 0;
  for (const value of values) total += value;
  return total;
}

/** The mean of at least one value. */
export function mean(values: readonly number[]): number {
  return sum(values) / values.length;
}

/** A sorted copy; a typed array sorts several times faster than a list with a comparison. */
export function ascending(values: readonly number[]): Float64Array {
  return new Float64Array(values).sort();
}

/** The middle of at least one value. */
export function median(values: readonly number[]): number {
  const sorted = ascending(values);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}

/** The value that follows the lowest `percent` of the values: of 1 to 10, the 50th percentile is 6. */
export function percentile(sorted: Float64Array, percent: number): number | undefined {
  return sorted[Math.min(Math.floor((percent * sorted.length) / 100), sorted.length - 1)];
}

/** The last of the lowest `percent` of the values: of 1 to 10, the 50th percentile is 5. */
export function nearestRankPercentile(sorted: Float64Array, percent: number): number | undefined {
  return sorted[Math.max(1, Math.ceil((percent * sorted.length) / 100)) - 1];
}
