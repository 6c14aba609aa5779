import { isPlainObject, type PlainObject } from '@tovrel/shared/plainObject.ts';

/**
 * The patch laid over the base: plain objects merge member by member, everything else replaces what was there, and a
 * member without a value is skipped. Neither argument changes; the answer shares with them what it took over whole.
 */
export function deepMerge<T>(base: T, patch: unknown): T;
export function deepMerge(base: unknown, patch: unknown): unknown {
  if (!isPlainObject(patch)) return isPlainObject(base) ? { ...base } : base;
  const merged: PlainObject = isPlainObject(base) ? { ...base } : {};
  for (const [name, value] of Object.entries(patch)) {
    // Assigning this name would exchange the object's prototype instead of setting a member.
    if (value === undefined || name === '__proto__') continue;
    const before = merged[name];
    merged[name] = isPlainObject(value) && isPlainObject(before) ? deepMerge(before, value) : value;
  }
  return merged;
}
