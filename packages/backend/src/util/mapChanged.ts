/** Maps a list of values; when every value stays the same, so does the list. */
export function mapChanged<T>(items: readonly T[], map: (item: T, index: number) => T): readonly T[] {
  const mapped = items.map(map);
  return mapped.every((item, index) => Object.is(item, items[index])) ? items : mapped;
}
