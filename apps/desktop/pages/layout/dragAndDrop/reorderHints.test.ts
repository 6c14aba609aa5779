/*
 * Checks both hint resolvers with plain rectangles, so no DOM is needed: a bar with several tabs,
 * then a single menu row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveCompactMenuTabReorderHint, resolveHorizontalTabBarReorderHint } from './reorderHints.ts';

test('a tab lands before the first tab whose middle the pointer has not passed', () => {
  const bar = { left: 0, top: 10, width: 400, height: 30 };
  const tabs = ['a', 'b', 'c'].map((tabId, index) => ({
    tabId,
    rect: { ...bar, left: index * 100, width: 100 },
  }));
  // The middles lie at 50, 150 and 250. With `b` dragged only `a` and `c` remain, and with no
  // other tab the anchor is null and the mark stands at 8 - 1 = 7.
  const cases = [
    [tabs, 'x', 50, 'a', 'before', -1],
    [tabs, 'x', 150, 'c', 'before', 199],
    [tabs, 'x', 250, 'c', 'after', 299],
    [tabs, 'b', 120, 'c', 'before', 199],
    [tabs.slice(0, 1), 'a', 50, null, 'after', 7],
  ] as const;
  for (const [placed, dragged, x, anchorTabId, position, left] of cases) {
    assert.deepEqual(resolveHorizontalTabBarReorderHint(bar, placed, dragged, x), {
      anchorTabId,
      position,
      indicatorRect: { left, top: 14, width: 2, height: 22 },
    });
  }
});

test('in a menu the half of the row decides', () => {
  const row = { tabId: 'a', rect: { left: 0, top: 100, width: 200, height: 28 } };
  assert.equal(resolveCompactMenuTabReorderHint(row, 'a', 110), null);
  assert.equal(resolveCompactMenuTabReorderHint(row, 'b', 110)?.position, 'before');
  // The middle is 100 + 28 / 2 = 114. A pointer exactly on it counts as the lower half, so the
  // mark's top is 100 + 28 - 2 = 126.
  assert.deepEqual(resolveCompactMenuTabReorderHint(row, 'b', 114)?.indicatorRect, {
    left: 8,
    top: 126,
    width: 184,
    height: 2,
  });
});
