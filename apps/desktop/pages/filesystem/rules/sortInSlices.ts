/** Items that are sorted, or merged, between two looks at the clock. */
const STEP_ITEMS = 1024;
/** Half a frame. */
const SLICE_MS = 8;

type Compare<Item> = (left: Item, right: Item) => number;

/** A stable sort that lets the page draw meanwhile: collating 50,000 names at once would stop it for half a second. */
export async function sortInSlices<Item>(items: readonly Item[], compare: Compare<Item>): Promise<Item[]> {
  const steps = mergeSort(items, compare);
  // The task that brought a long list has been long enough.
  let sliceEnd = 0;
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value;
    if (performance.now() < sliceEnd) continue;
    await nextTask();
    sliceEnd = performance.now() + SLICE_MS;
  }
}

function* mergeSort<Item>(items: readonly Item[], compare: Compare<Item>): Generator<void, Item[]> {
  if (items.length <= STEP_ITEMS) return items.toSorted(compare);
  yield;
  const middle = items.length >> 1;
  const left = yield* mergeSort(items.slice(0, middle), compare);
  const right = yield* mergeSort(items.slice(middle), compare);
  const merged: Item[] = [];
  let [l, r] = [0, 0];
  while (l < left.length && r < right.length) {
    if (merged.length % STEP_ITEMS === 0) yield;
    merged.push(compare(left[l], right[r]) <= 0 ? left[l++] : right[r++]);
  }
  return merged.concat(left.slice(l), right.slice(r));
}

/** Lets the page draw between two passes over a long list. */
export async function pauseAfterPassOver(items: readonly unknown[]): Promise<void> {
  if (items.length > STEP_ITEMS) await nextTask();
}

/** Unlike a timer, a message is not held back in a window that is hidden. */
function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
