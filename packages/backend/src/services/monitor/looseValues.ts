const DECIMAL_NUMBER = /^\s*[-+]?(\d+(\.\d*)?|\.\d+)(e[-+]?\d+)?\s*$/i;
const PLACEHOLDERS: ReadonlySet<string> = new Set(['', 'unknown', 'n/a', 'null', 'undefined']);

/** A finite number, also when it arrives as a text. */
export function asNumber(value: unknown): number | undefined {
  const isReadable = typeof value === 'number' || (typeof value === 'string' && DECIMAL_NUMBER.test(value));
  const number = isReadable ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/** The value as text; an empty or missing one is absent. */
export function asText(value: unknown): string | undefined {
  return value ? String(value) : undefined;
}

/** The trimmed text; what tools print in place of a missing value is absent. */
export function sanitizeTextField(value: unknown): string | undefined {
  const text = String(value ?? '').trim();
  return PLACEHOLDERS.has(text.toLowerCase()) ? undefined : text;
}

/** Windows hands over a list of one element as that element. */
export function coerceArray(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  return value === undefined || value === null ? [] : [value];
}

/** Rounds to one decimal, halves upward also below zero. */
export function roundToTenth(value: number): number {
  return Number.isFinite(value) ? Math.round(value * 10) / 10 : 0;
}

/** The share of a whole in percent, with one decimal. */
export function percent(used: number, total: number): number {
  return Number.isFinite(used) && total > 0 ? roundToTenth((used / total) * 100) : 0;
}

/** The list, or nothing in place of an empty one. */
export function unlessEmpty<T>(list: T[]): T[] | undefined {
  return list.length > 0 ? list : undefined;
}
