import { TimeSlice } from '../../../util/async/TimeSlice.ts';

/** Looking at the clock costs more than most steps. */
const ITEMS_PER_LOOK = 256;

/** Works through what may be a long list and lets everything else of the process go on in between. */
export async function forEachSliced<T>(items: Iterable<T>, work: (item: T) => void): Promise<void> {
  const slice = new TimeSlice();
  let count = 0;
  for (const item of items) {
    work(item);
    if (++count % ITEMS_PER_LOOK === 0) await slice.yieldIfUsedUp();
  }
}
