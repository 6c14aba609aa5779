/*
 * Checks where windows open against two fixed displays, a secondary one at negative x and the
 * primary at the origin. Main windows are tested as pairs of saved bounds and expected placement,
 * detached ones as a row of corners.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Display } from '../shell/DesktopShell.ts';
import { placeDetachedWindow, placeMainWindow } from './placeWindow.ts';

const DISPLAYS = [
  { primary: false, workArea: { x: -1280, y: 0, width: 1280, height: 1000 } },
  { primary: true, workArea: { x: 0, y: 0, width: 1920, height: 1040 } },
] as Display[];

test("a window opens as it was saved as far as today's displays allow", (t) => {
  t.mock.method(console, 'warn', () => {});
  const size = { width: 900, height: 600 };
  // The default of 1720 by 840 is the primary work area less 200 each way. A left edge at 1860 is
  // out of reach, as it must lie below 1920 - 80 = 1840.
  const cases = [
    [undefined, { width: 1720, height: 840 }],
    [
      { x: 5, y: 5, width: Number.NaN, height: 600 },
      { width: 1720, height: 840 },
    ],
    [
      { x: -1200, y: 5, ...size },
      { x: -1200, y: 5, ...size },
    ],
    [
      { x: 5, y: 5, width: 3000, height: 10 },
      { x: 5, y: 5, width: 1920, height: 500 },
    ],
    [{ x: 1860, y: 5, ...size }, size],
    [size, size],
    // In reach only at the width that it no longer has.
    [
      { x: -3500, y: 5, width: 3000, height: 600 },
      { width: 1920, height: 600 },
    ],
  ];
  for (const [saved, placed] of cases) assert.deepEqual(placeMainWindow(DISPLAYS, saved), placed);
  assert.deepEqual(placeMainWindow([], { x: 5, y: 5, ...size }), size);
});

test('detached windows open on the main window’s display, each beside the one before and all within reach', () => {
  const main = { x: -1280, y: 100, width: 1200, height: 800 };
  const corners = Array.from({ length: 3 }, (_, index) => {
    const { x, y, width, height } = placeDetachedWindow(DISPLAYS, index, main);
    // Half of 1280 - 280 is 500, which the minimum raises to 520; the height is 0.75 * (1000 -
    // 220) = 585.
    assert.deepEqual([width, height], [500 + 20, 585]);
    return [x, y];
  });
  // The first is centred, -1280 + (1200 - 520) / 2 = -940, and each later one is 36 further both
  // ways.
  assert.deepEqual(corners, [
    [-940, 208],
    [-904, 244],
    [-868, 280],
  ]);
  assert.deepEqual(placeDetachedWindow([], 0, main), { width: 520, height: 435 });
});
