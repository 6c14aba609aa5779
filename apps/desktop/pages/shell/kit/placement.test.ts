/*
 * Works through placements of menus, list scrolling and tooltips with plain numbers, so no page is
 * needed. The helpers flatten each result with `Object.values`, so the expected arrays follow the
 * order in which the functions write their properties.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  resolveActiveMenuItemScrollTop,
  resolveFloatingMenuPlacement,
} from './resolveFloatingMenuPlacement.ts';
import { resolveTooltipPlacement } from './resolveTooltipPlacement.ts';

test('a menu opens where there is room and stays inside the margins', () => {
  const place = (top: number, change: object = {}) =>
    Object.values(
      resolveFloatingMenuPlacement({
        anchorRect: { left: 100, top, height: 20 },
        menuWidth: 200,
        menuHeight: 300,
        viewportWidth: 800,
        viewportHeight: 600,
        ...change,
      }),
    );
  // Below there are 600 - 520 - 4 - 8 = 68 pixels, above 488, so the top is 500 - 4 - 300 = 196.
  assert.deepEqual(place(500), [196, 100, 300, 784, 'above']);
  assert.deepEqual(place(100), [124, 100, 300, 784, 'below']);
  // Both sides have 100 pixels, and a tie goes below.
  assert.deepEqual(place(112, { viewportHeight: 244 }), [136, 100, 100, 784, 'below']);
  assert.deepEqual(place(100, { menuWidth: 400, viewportWidth: 300 }), [124, 8, 300, 284, 'below']);
  assert.deepEqual(place(100, { viewportWidth: 260, preferredMaxHeight: 0 }), [124, 52, 468, 244, 'below']);
  // Sizes that are not finite count as 0; the margin then wins over the negative upper bound.
  assert.deepEqual(place(0, { viewportWidth: Number.NaN, viewportHeight: 0 }), [8, 8, 0, 0, 'below']);
});

test('a list scrolls no further than it must to show an item', () => {
  const scroll = (itemTop: number, viewportScrollTop: number) =>
    resolveActiveMenuItemScrollTop({ itemTop, itemHeight: 30, viewportScrollTop, viewportHeight: 200 });
  // 240 + 30 - 200 = 70 just shows the item's lower edge.
  assert.deepEqual([scroll(240, 0), scroll(50, 100), scroll(120, 100)], [70, 50, 100]);
});

test('a tooltip flips at the edges, and its beginning is always in the window', () => {
  const place = (position: 'top' | 'bottom' | 'right', top: number, left: number, height = 40) =>
    Object.values(
      resolveTooltipPlacement(
        position,
        { top, left, width: 14, height: 14 },
        { width: 100, height },
        { width: 800, height: 600 },
      ),
    );
  assert.deepEqual(place('top', 300, 400), [252, 357]);
  assert.deepEqual(place('top', 5, 0), [27, 8]);
  assert.deepEqual(place('bottom', 580, 790), [532, 692]);
  assert.deepEqual(place('right', 590, 100), [552, 122]);
  // Neither side holds 500 pixels: the flip gives -308, which the margin raises to 8.
  assert.deepEqual(place('bottom', 200, 400, 500), [8, 357]);
});
