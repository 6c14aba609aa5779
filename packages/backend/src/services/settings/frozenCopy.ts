import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * A copy that nobody can change in place. What is frozen already is shared, so a new version of a large document
 * costs only what differs from the last one.
 */
export function frozenCopy<T>(value: T): T;
export function frozenCopy(value: unknown): unknown {
  if (typeof value !== 'object' || Object.isFrozen(value)) return value;
  if (Array.isArray(value)) return Object.freeze(value.map(frozenCopy));
  if (!isPlainObject(value)) return value;
  return Object.freeze(
    Object.fromEntries(Object.entries(value).map(([name, member]) => [name, frozenCopy(member)])),
  );
}
