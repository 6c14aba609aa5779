export type PlainObject = Record<string, unknown>;

/** True for a JSON object: neither a list nor null. */
export function isPlainObject(value: unknown): value is PlainObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
