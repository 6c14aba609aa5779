export const DEFAULT_CHUNK_BYTES = 256 * 1024;

/** Where a piece of a file begins; at the start for a number that is no place in it. */
export function chunkOffset(asked: number): number {
  return wholeNumberAbove0(asked) ?? 0;
}

export function chunkLength(asked: number): number {
  return wholeNumberAbove0(asked) ?? DEFAULT_CHUNK_BYTES;
}

function wholeNumberAbove0(value: number): number | undefined {
  const whole = Math.floor(value);
  return Number.isFinite(whole) && whole > 0 ? whole : undefined;
}
