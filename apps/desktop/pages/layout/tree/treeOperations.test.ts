/*
 * Checks the layout tree operations on small trees of lettered panels, comparing a text outline of
 * splits and shares for the results. One test covers the shares after a change, one the return of
 * the same object when nothing applies, and one the node ids and the focus. The row `abc` is
 * shared by them, so an operation that altered its input would spoil the cases after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { column, outline, row, treeOf } from '../../../tests/drivers/layoutSketch.ts';
import { type DropEdge, toSplitPlacement } from './dropDirection.ts';
import type { LayoutTree } from './LayoutTree.ts';
import {
  findPanelNode,
  movePanel,
  removePanel,
  setSplitSizes,
  splitPanelWithPanelId,
} from './treeOperations.ts';

const abc = treeOf(row(['A', 'B', 'C'], [20, 30, 50]));
const split = (tree: LayoutTree, target: string, edge: DropEdge) =>
  splitPanelWithPanelId(tree, target, { id: 'N', kind: 'terminal' }, toSplitPlacement(edge));

test('each operation leaves the shares that a user expects', () => {
  // Moving A to the right of C first frees A's 20: B and C grow to 37.5 and 62.5, then C gives up
  // half, hence 31.25 twice. E's 20 is divided inside a nested row, because its row of five takes
  // no sixth child.
  const cases: [LayoutTree, string][] = [
    [split(abc, 'B', 'right'), 'row(A 20, B 15, N 15, C 50)'],
    [split(abc, 'B', 'left'), 'row(A 20, N 15, B 15, C 50)'],
    [split(abc, 'B', 'bottom'), 'row(A 20, column(B 50, N 50) 30, C 50)'],
    [split(treeOf('A'), 'A', 'top'), 'column(N 50, A 50)'],
    [split(treeOf(row([...'ABCDE'])), 'E', 'right'), 'row(A 20, B 20, C 20, D 20, row(E 50, N 50) 20)'],
    [removePanel(abc, 'B'), 'row(A 28.57, C 71.43)'],
    [removePanel(treeOf(column(['X', row(['A', 'B'])], [40, 60])), 'B'), 'column(X 40, A 60)'],
    [removePanel(treeOf(row(['A', column(['B', row(['C', 'D'])])])), 'B'), 'row(A 50, row(C 50, D 50) 50)'],
    [movePanel(abc, 'A', 'C', 'right'), 'row(B 37.5, C 31.25, A 31.25)'],
    [movePanel(abc, 'A', 'C', 'center'), 'row(C 20, B 30, A 50)'],
    [movePanel(treeOf(row(['A', 'B'])), 'A', 'B', 'bottom'), 'column(B 50, A 50)'],
    [setSplitSizes(abc, abc.root.id, [1, 1]), 'row(A 33.33, B 33.33, C 33.33)'],
  ];
  for (const [tree, expected] of cases) assert.equal(outline(tree.root), expected);
  assert.equal(outline(abc.root), 'row(A 20, B 30, C 50)');
});

test('an operation that does not apply answers the very tree', () => {
  const single = treeOf('A');
  const full = treeOf(row(Array.from({ length: 32 }, (_, index) => `P${index}`)));
  assert.equal(removePanel(single, 'A'), single);
  assert.equal(split(full, 'P0', 'left'), full);
  for (const tree of [
    removePanel(abc, 'gone'),
    split(abc, 'gone', 'left'),
    movePanel(abc, 'A', 'A', 'left'),
    movePanel(abc, 'A', 'gone', 'left'),
    movePanel(abc, 'gone', 'A', 'center'),
    setSplitSizes(abc, 'gone', [50, 50]),
  ]) {
    // Identity is required, not equal content: a copy with the same panels would fail here.
    assert.equal(tree, abc);
  }
});

test('a move takes the node along, a swap leaves it in place, and the focus follows', () => {
  const nodeOf = (tree: LayoutTree, id: string) => findPanelNode(tree, id)?.id;
  const swapped = movePanel(abc, 'A', 'C', 'center');
  assert.equal(nodeOf(swapped, 'A'), nodeOf(abc, 'C'));
  assert.equal(nodeOf(movePanel(abc, 'A', 'C', 'top'), 'A'), nodeOf(abc, 'A'));
  assert.equal(swapped.focusedPanelId, 'A');
  assert.equal(removePanel(swapped, 'B').focusedPanelId, 'A');
  assert.equal(removePanel(swapped, 'A').focusedPanelId, 'C');
});
