/**
 * A terminal's size is settled for each side by itself: the preferred value, else the fallback,
 * else 80 by 24, so columns and rows may come from different sources.
 */
export interface TerminalSize {
  cols: number;
  rows: number;
}

const DEFAULT_TERMINAL_SIZE: TerminalSize = { cols: 80, rows: 24 };

/**
 * Rounds down but not below 1: 80.9 gives 80 and 0.5 gives 1, while NaN, infinity, zero and
 * negatives give undefined.
 */
export function toPositiveInt(value: number | undefined): number | undefined {
  return value !== undefined && Number.isFinite(value) && value > 0
    ? Math.max(1, Math.floor(value))
    : undefined;
}

/** An emulator that is not in the document proposes NaN. */
export function resolveTerminalSize(preferred?: TerminalSize, fallback?: TerminalSize): TerminalSize {
  const pick = (side: keyof TerminalSize) =>
    toPositiveInt(preferred?.[side]) ?? toPositiveInt(fallback?.[side]) ?? DEFAULT_TERMINAL_SIZE[side];
  return { cols: pick('cols'), rows: pick('rows') };
}

export function isSameSize(a: TerminalSize, b: TerminalSize | undefined): boolean {
  return a.cols === b?.cols && a.rows === b.rows;
}
