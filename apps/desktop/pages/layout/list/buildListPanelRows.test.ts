/*
 * Checks the order, filtering and hosting of buildListPanelRows with a single input that brings
 * these rules together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildListPanelRows } from './buildListPanelRows.ts';

test('rows run from the newest, and are active where their panel or the window says so', () => {
  const rows = buildListPanelRows({
    sources: Object.entries({ a: 5, b: 9, c: 5, away: 7, d: 1 }).map(([id, updatedAt]) => ({
      id,
      updatedAt,
    })),
    visibleTabIds: ['a', 'b', 'c', 'd'],
    panels: [
      { panelId: 'P', tabIds: ['a', 'b'], activeTabId: 'a' },
      { panelId: 'Q', tabIds: ['c', 'a'], activeTabId: 'c' },
    ],
    globalActiveTabId: 'd',
  });
  // Row b leads with 9; a and c tie at 5, so the later source c goes first. Tab a is in both
  // panels and counts as P's, and "away" is not visible.
  assert.deepEqual(
    rows.map(({ id, host, active }) => [id, host?.panelIndex, active]),
    [
      ['b', 0, false],
      ['c', 1, true],
      ['a', 0, true],
      ['d', undefined, true],
    ],
  );
});
