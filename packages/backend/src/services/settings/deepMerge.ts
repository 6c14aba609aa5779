import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * The patch laid over the base: plain objects merge member by member, everything else replaces what was there, and a
 * member without a value is skipped. Neither argument changes; the answer shares with them what it took over whole.
 */
export function deepMerge<T>(base: T, patch: unknown): T;
export function deepMerge(base: unknown, patch: unknown): unknown {
  if (!isPlainObject(patch)) return isPlainObject(base) ? { ...base } : base;
  // A map, since a price table may name any model: assigning "__proto__" would exchange an object's prototype.
  const merged = new Map(isPlainObject(base) ? Object.entries(base) : []);
  for (const [name, value] of Object.entries(patch)) {
    if (value === undefined) continue;
    const before = merged.get(name);
    merged.set(name, isPlainObject(value) && isPlainObject(before) ? deepMerge(before, value) : value);
  }
  return Object.fromEntries(merged);
}
