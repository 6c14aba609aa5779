/** A name as it is compared: without regard to case and to the blanks around it. */
export function nameKey(name: unknown): string {
  return String(name ?? '')
    .trim()
    .toLowerCase();
}

/** The test for a record that has this id or this name. */
export function hasIdOrName(idOrName: string): (entry: { id: string; name: string }) => boolean {
  const key = nameKey(idOrName);
  return ({ id, name }) => id === idOrName || nameKey(name) === key;
}
