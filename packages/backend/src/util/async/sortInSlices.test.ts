import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sortInSlices } from './sortInSlices.ts';

test('a list of any length is sorted, and equal items keep their order', async () => {
  const byRank = (a: { rank: number }, b: { rank: number }) => a.rank - b.rank;
  for (const length of [0, 1, 512, 513, 5000]) {
    const items = Array.from({ length }, (_, index) => ({ index, rank: (index * 7919) % 101 }));
    assert.deepEqual(await sortInSlices(items, byRank), items.toSorted(byRank));
  }
});
