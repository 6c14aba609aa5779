/*
 * Checks that stored layouts of either form, sound or damaged, come back as usable trees, and that
 * saved slots survive the same treatment. Damaged input is written out by hand; sound trees come
 * from the sketch helpers. Results are compared as outlines of kinds and sizes where ids do not
 * matter, and as whole objects where they do.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { column, outline, row, treeOf } from '../../../tests/drivers/layoutSketch.ts';
import { addSavedLayoutSlot, deleteSavedLayoutSlot, normalizeSavedLayoutState } from './savedLayoutSlots.ts';
import { buildLayoutTree, deriveLegacyLayoutSnapshot } from './storedLayoutTree.ts';

const panel = (kind: string) => ({ type: 'panel', panel: { kind } });
/**
 * The split is vertical on purpose: a column in the result shows that `v2` was read, a row that
 * the older fields or the default were used.
 */
const stored = (children: unknown, sizes?: unknown) => ({
  v2: { root: { type: 'split', direction: 'vertical', children, sizes } },
});

test('whatever is stored gives a tree', () => {
  // Sizes count only when there is one for each panel that is left. Without the unknown 'Chat',
  // 70, 20 and 10 no longer fit two panels, which therefore share equally. With the right count,
  // unusable sizes become 0: -1, 'x' and 3 give 0, 0 and 100.
  const cases: [Parameters<typeof buildLayoutTree>[0], string][] = [
    [undefined, 'row(listPanel 18, chat 41, terminal 41)'],
    [{ panelOrder: ['monitor'] }, 'terminal'],
    [
      { panelOrder: ['chat', 'x', 'listPanel'], panelSizes: [50, 50] },
      'row(chat 33.33, terminal 33.33, listPanel 33.33)',
    ],
    [
      { ...stored('none'), panelOrder: ['chat', 'terminal'], panelSizes: [1, 3] },
      'row(chat 25, terminal 75)',
    ],
    [stored([panel('chat'), panel('Chat'), panel('monitor')], [70, 20, 10]), 'column(chat 50, monitor 50)'],
    [
      stored([panel('chat'), panel('chat'), panel('monitor')], [-1, 'x', 3]),
      'column(chat 0, chat 0, monitor 100)',
    ],
    [stored([null, panel('monitor')]), 'monitor'],
    [{ v2: { root: { ...stored([panel('chat'), panel('chat')]).v2.root, ...panel('monitor') } } }, 'monitor'],
  ];
  for (const [layout, expected] of cases) {
    // A copy from before the call, to show that building a tree leaves the stored object
    // untouched.
    const before = structuredClone(layout);
    assert.equal(outline(buildLayoutTree(layout).root, 'kind'), expected);
    assert.deepEqual(layout, before);
  }
});

test('stored bindings are cleaned, and a sound tree comes back as it was', () => {
  // A binding that is no object is dropped, while one whose `tabIds` is no list stays with no
  // tabs.
  const panelTabs = {
    a: { tabIds: 'x', activeTabId: '' },
    b: 'x',
    c: { tabIds: ['t', '', 7], activeTabId: 'u' },
  };
  assert.deepEqual(buildLayoutTree({ v2: { root: panel('chat'), panelTabs } }).panelTabs, {
    a: { tabIds: [] },
    c: { tabIds: ['t'], activeTabId: 'u' },
  });
  const tree = { ...treeOf(row(['chat', column(['A', 'B'])], [25, 75]), { A: ['t'] }), focusedPanelId: 'B' };
  // The trip through JSON is what storage does to a tree; ids, sizes, tabs and focus must all come
  // through unchanged.
  assert.deepEqual(buildLayoutTree({ v2: JSON.parse(JSON.stringify(tree)) }), tree);
});

test('the older form names the first two panels', () => {
  // A lone panel gets a partner at 50 to 50. In a row the first two keep their proportion: 20 and
  // 30 become 40 and 60, and the third is left out. The column's 10 and 90 are not taken over.
  const cases = [
    ['chat', ['chat', 'terminal'], [50, 50]],
    ['listPanel', ['listPanel', 'chat'], [50, 50]],
    [column(['A', 'chat'], [10, 90]), ['terminal', 'chat'], [50, 50]],
    [row(['A', 'chat', 'B'], [20, 30, 50]), ['terminal', 'chat'], [40, 60]],
  ] as const;
  for (const [root, panelOrder, panelSizes] of cases) {
    assert.deepEqual(deriveLegacyLayoutSnapshot(treeOf(root)), { panelOrder, panelSizes });
  }
});

test('stored slots are repaired, and keep their numbers', () => {
  const snapshot = { panelOrder: ['chat'] };
  const { slots, activeSavedLayoutId } = normalizeSavedLayoutState({
    activeSavedLayoutId: 'layout-slot-2',
    savedLayouts: [
      { slotNumber: 3, snapshot, createdAt: -1, updatedAt: 10 },
      { slotNumber: 3, snapshot, updatedAt: 99 },
      { slotNumber: '2', snapshot },
      { slotNumber: 2, snapshot: { panelOrder: [''] } },
      { slotNumber: 1, snapshot, id: 'other', createdAt: 5 },
    ],
  });
  // Neither entry for slot 2 is usable: one has its number as a string, the other names no panel.
  assert.equal(activeSavedLayoutId, null);
  assert.deepEqual(
    slots.map(({ id, createdAt, updatedAt }) => [id, createdAt, updatedAt]),
    [
      ['layout-slot-1', 5, 0],
      ['layout-slot-3', 10, 10],
    ],
  );
  const full = addSavedLayoutSlot(slots, treeOf('A'));
  assert.equal(full.slot?.slotNumber, 2);
  assert.equal(addSavedLayoutSlot(full.slots, treeOf('A')).slot, null);
  // Deleting repairs the list again, so this also shows that repairing sound slots changes
  // nothing, not even the ids in their trees.
  assert.deepEqual(deleteSavedLayoutSlot(full.slots, 'layout-slot-2'), slots);
});
