export type PlainObject = Record<string, unknown>;

/** True for a JSON object: neither a list nor null. */
export function isPlainObject(value: unknown): value is PlainObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The object itself, or an empty one for anything else. */
export function asRecord(value: unknown): PlainObject {
  return isPlainObject(value) ? value : {};
}
