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
