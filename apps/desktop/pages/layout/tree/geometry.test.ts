/*
 * Checks with worked numbers which trees a window accepts, how split sizes yield to their minimums
 * and which zone a pointer hits. Trees are sketched with row and column and built by treeOf, while
 * the size and pointer functions take bare numbers. The tests share no state, so their order does
 * not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { column, row, treeOf } from '../../../tests/drivers/layoutSketch.ts';
import { determineDropDirection, resolveExternalPanelDropDirection } from './dropDirection.ts';
import { clampSplitSizesToChildMinSizePercentages, moveDivider } from './minimumSizes.ts';
import { canApplyRestoredTree, validateLayoutTree } from './validateLayoutTree.ts';

const rounded = (sizes: number[], digits: number) => sizes.map((size) => Number(size.toFixed(digits)));

test('a tree is refused for its first fault, and restored when it is only too tight', () => {
  const crowded = row([...'ABCDEF']);
  // At 500 by 89 both panels break a minimum, and A is named because it comes first. At a height
  // of 4800 the chat needs 4800 / 24 = 200 px and has 199.
  const cases = [
    ['A', 160, 90, undefined, true],
    [row(['chat', 'A']), 0, 0, undefined, true],
    [row(['chat', 'A']), 500, 500, 'panel-width-limit:chat', true],
    [row(['A', 'chat']), 500, 89, 'panel-height-limit:A', true],
    ['chat', 500, 99, 'chat-height-limit:chat', true],
    [column(['chat', 'A'], [199, 4601]), 500, 4800, 'chat-height-limit:chat', true],
    [column([row([...'GHIJKL']), crowded]), 10, 10, `split-children-limit:${crowded.id}`, false],
    [row(Array.from({ length: 33 }, (_, index) => `P${index}`)), 0, 0, 'panel-count-limit', false],
  ] as const;
  for (const [root, width, height, reason, isRestorable] of cases) {
    const expected = reason ? { valid: false, reason } : { valid: true };
    assert.deepEqual(validateLayoutTree(treeOf(root), { width, height }), expected);
    assert.equal(canApplyRestoredTree(treeOf(root), { width, height }), isRestorable);
  }
});

test('sizes are held just above their minimums', () => {
  const clamp = (sizes: number[], least: number[]) =>
    rounded(clampSplitSizesToChildMinSizePercentages(sizes, least), 6);
  assert.deepEqual(clamp([10, 90], [29.2, 16]), [29.200001, 70.799999]);
  assert.deepEqual(clamp([5, 5, 90], [20, 20, 10]), [20.000001, 20.000001, 59.999998]);
  // The floors add up to 110, so they are scaled down to 100: 60 / 110 gives 54.545454.
  assert.deepEqual(clamp([50, 50], [60, 50]), [54.545454, 45.454546]);
});

test('a divider pushes the panels in its way, each down to its minimum', () => {
  const move = (index: number, delta: number) =>
    rounded(moveDivider([30, 30, 40], [10, 20, 10], index, delta), 3);
  assert.deepEqual(move(0, 5), [35, 25, 40]);
  // The neighbour can give only 10 of the 25 points before it is at 20, so the panel behind it
  // gives the other 15.
  assert.deepEqual(move(0, 25), [55, 20, 25]);
  assert.deepEqual(move(1, -100), [10, 20, 70]);
});

test('the pointer names the zone of a panel', () => {
  const rect = { left: 0, top: 0, width: 1000, height: 500 };
  // Both bounds of the centre belong to it. At (200, 100) top ties with left, and at (1000, 500)
  // bottom ties with right.
  const cases = [
    [100, 250, 'left'],
    [350, 175, 'center'],
    [650, 325, 'center'],
    [349.9, 250, 'left'],
    [900, 400, 'right'],
    [200, 100, 'top'],
    [1000, 500, 'bottom'],
    [1001, 250, null],
  ] as const;
  for (const [x, y, zone] of cases) assert.equal(determineDropDirection(rect, x, y), zone, `${x}, ${y}`);
  assert.equal(resolveExternalPanelDropDirection(rect, 500, 250), 'top');
});
