import { TimeSlice } from './TimeSlice.ts';

/** Items sorted or merged between two looks at the clock: about a millisecond when they are compared as words. */
const ITEMS_PER_STEP = 512;

/** Sorts as `toSorted` does, but lets the event loop go on meanwhile. */
export async function sortInSlices<T>(items: readonly T[], compare: (a: T, b: T) => number): Promise<T[]> {
  const slice = new TimeSlice();
  let runs: T[][] = [];
  for (let start = 0; start < items.length; start += ITEMS_PER_STEP) {
    runs.push(items.slice(start, start + ITEMS_PER_STEP).sort(compare));
    await slice.yieldIfUsedUp();
  }
  while (runs.length > 1) {
    const merged: T[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      merged.push(await merge(runs[index], runs[index + 1] ?? [], compare, slice));
    }
    runs = merged;
  }
  return runs[0] ?? [];
}

async function merge<T>(
  first: readonly T[],
  second: readonly T[],
  compare: (a: T, b: T) => number,
  slice: TimeSlice,
): Promise<T[]> {
  const merged: T[] = [];
  let next = 0;
  for (const item of first) {
    while (next < second.length && compare(item, second[next]) > 0) {
      merged.push(second[next++]);
      if (merged.length % ITEMS_PER_STEP === 0) await slice.yieldIfUsedUp();
    }
    merged.push(item);
    if (merged.length % ITEMS_PER_STEP === 0) await slice.yieldIfUsedUp();
  }
  return merged.concat(second.slice(next));
}
