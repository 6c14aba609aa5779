/*
 * Checks `withSavedList` on three versions of a list: as opened, as stored meanwhile and as saved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withSavedList } from './entryLists.ts';

/** "a12" is the entry "a" with the two fields 1 and 2. */
const listOf = (text: string) => text.split(' ').map(([id, x, y]) => ({ id, x, y }));

test('a saved list changes only what its form has changed', () => {
  const opened = listOf('a00 b00');
  // In the third case the form changed only x of a, so a keeps the stored y and becomes a11, while
  // b stays b01.
  const cases = [
    // stored meanwhile, saved, outcome
    ['a00 b00', 'b10 b20', 'b10 b20'],
    ['a00 b00 c00', 'a00 b00 d00', 'a00 b00 d00 c00'],
    ['a01 b01', 'a10 b00', 'a11 b01'],
    ['b00', 'a00 b10', 'b10'],
    ['b00', 'a10 b00', 'a10 b00'],
    ['a00 b01', 'b00', 'b01'],
  ];
  for (const [stored, saved, outcome] of cases) {
    const once = withSavedList(listOf(stored), listOf(saved), opened);
    assert.deepEqual(once, listOf(outcome), `${stored} | ${saved}`);
  }
});
