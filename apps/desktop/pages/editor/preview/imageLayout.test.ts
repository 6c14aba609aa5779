/*
 * Checks the arithmetic of image layout, wheel zoom and anchored scrolling on plain numbers,
 * without a DOM.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { layOutImage, toggledUserScale } from './imageLayout.ts';
import { resolveAnchoredPreviewScrollOffset, resolvePreviewWheelZoomMultiplier } from './previewZoom.ts';

const VIEWPORT = { width: 800, height: 600 };

test('a small image is centred as it is, a large one fitted and zoomed within its limits', () => {
  const small = layOutImage(VIEWPORT, { width: 200, height: 100 }, 1);
  assert.deepEqual(small.content, { width: 200, height: 100, left: 300, top: 250 });
  assert.equal(toggledUserScale(small), 2);
  const large = (userScale: number) => layOutImage(VIEWPORT, { width: 4000, height: 3000 }, userScale);
  const scales = [1, 0, 1000, toggledUserScale(large(1))].map((scale) =>
    large(scale).displayScale.toFixed(4),
  );
  // The fit is (600 - 32) / 3000 = 0.1893. A wish of 0 gives a quarter of that, 0.0473, which is
  // raised to 0.05.
  assert.deepEqual(scales, ['0.1893', '0.0500', '8.0000', '1.0000']);
});

test('the wheel zooms by its distance, around the pointer', () => {
  const wheels = [
    [100, 0],
    [-100, 0],
    [3, 1],
    [1, 2],
    [Number.NaN, 0],
  ];
  const factors = wheels.map(([delta, mode]) => resolvePreviewWheelZoomMultiplier(delta, mode).toFixed(4));
  // Three lines are 48 pixels, and exp(-0.096) is 0.9085. A page would give 0.2019 and is held at
  // 0.5.
  assert.deepEqual(factors, ['0.8187', '1.2214', '0.9085', '0.5000', '1.0000']);
  const axis = { scrollOffset: 100, pointerOffset: 50, oldScale: 1, contentOffset: 10 };
  // The point is 100 + 50 - 10 = 140. At scale 0.1 the offset would be -26, so it becomes 0.
  assert.deepEqual(
    [2, 0.1].map((newScale) => resolveAnchoredPreviewScrollOffset({ ...axis, newScale })),
    [240, 0],
  );
});
