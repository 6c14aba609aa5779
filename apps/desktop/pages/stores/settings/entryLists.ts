import { compareStructural } from 'mobx';

/** A new list with the entry in the place of the first one with its id, or at the end. */
export function upsertById<Entry extends { id: string }>(list: readonly Entry[], entry: Entry): Entry[] {
  const index = list.findIndex(({ id }) => id === entry.id);
  return index === -1 ? [...list, entry] : list.with(index, entry);
}

export function removeById<Entry extends { id: string }>(list: readonly Entry[], id: string): Entry[] {
  return list.filter((entry) => entry.id !== id);
}

/**
 * The list after a form has saved `entry`, which it had opened as `opened`. Only the fields that the form changed or
 * removed are applied, so that what others stored in the entry meanwhile stays.
 */
export function withSavedEntry<Entry extends { id: string }>(
  list: readonly Entry[],
  entry: Entry,
  opened: Entry | undefined,
): Entry[] {
  const current = list.find(({ id }) => id === entry.id);
  const saved = { ...(current ?? entry) };
  for (const field of Object.keys({ ...opened, ...entry }) as (keyof Entry)[]) {
    if (current && compareStructural(entry[field], opened?.[field])) continue;
    if (entry[field] === undefined) delete saved[field];
    else saved[field] = entry[field];
  }
  return upsertById(list, saved);
}

/** The same for a form that saves a whole list: what others added, changed or removed since `opened` stays so. */
export function withSavedList<Entry extends { id: string }>(
  list: readonly Entry[],
  saved: readonly Entry[],
  opened: readonly Entry[] = list,
): Entry[] {
  if (compareStructural(list, opened)) return [...saved];
  const isIn = (entries: readonly Entry[], { id }: Entry) => entries.some((other) => other.id === id);
  const own = saved.flatMap((entry) => {
    const before = opened.find(({ id }) => id === entry.id);
    const now = list.filter(({ id }) => id === entry.id).slice(0, 1);
    if (!before) return entry;
    return compareStructural(entry, before) ? now : withSavedEntry(now, entry, before);
  });
  return [...own, ...list.filter((entry) => !isIn(opened, entry) && !isIn(saved, entry))];
}
