/** JSON with the members in a fixed order, for hashing; a member that is present but unset is written too. */
export function stableStringify(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(JSON.stringify(value));
  if (Array.isArray(value)) {
    return `[${value.map((item) => (item === undefined ? '' : stableStringify(item))).join(',')}]`;
  }
  const members = Object.keys(value)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${stableStringify(Reflect.get(value, name))}`);
  return `{${members.join(',')}}`;
}
