import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { sum } from '@tovrel/shared/util/statistics.ts';
import { autorun } from 'mobx';
import { column, outline, row, treeOf } from '../../../tests/drivers/layoutSketch.ts';
import { listedTab, standInPage } from '../../../tests/drivers/standInWindow.ts';
import { toSplitPlacement } from '../tree/dropDirection.ts';
import { type LayoutNode, type LayoutTree, listPanels } from '../tree/LayoutTree.ts';
import { validateLayoutTree } from '../tree/validateLayoutTree.ts';

/** A started main window with this stored tree, whose host runs these terminals. */
async function windowWith(t: TestContext, tree: LayoutTree, terminalIds: string[]) {
  const page = standInPage(t);
  // The tree and the terminals have to be in place before started(), because bootstrap takes the
  // layout from the stored settings and the first binding pass shares out the tabs that exist.
  page.host.store({ layout: { v2: { ...tree } } });
  page.host.terminals = terminalIds.map((id) => listedTab(id));
  page.host.handlers['terminal:kill'] = () => {};
  const store = await page.started();
  const { layout } = store;
  // Fixes the room that later splits are measured against; many expected values below follow from
  // a width of 1600.
  layout.setViewport(1600, 1000);
  // The default equals the delay of a debounced write, so one rest() after a change is just enough
  // to send it. settled() then lets the host's answers arrive.
  const rest = async (ms = 120) => {
    t.mock.timers.tick(ms);
    await page.host.settled();
  };
  await rest();
  // Writes made while starting are cut off, so writes() counts only what the test itself causes.
  const writesAtStart = page.host.requests('settings:set').length;
  const writes = () => page.host.requests('settings:set').slice(writesAtStart);
  // One string for each panel in panel order, such as 'ab' for the tabs a and b, and '' for a
  // panel without tabs, which the tab list always is.
  const tabs = () => layout.panels.map(({ id }) => layout.getPanelTabIds(id).join(''));
  return { ...page, store, layout, rest, writes, tabs };
}

test('each tab ends in one panel; a panel whose tabs did not come back keeps its place', async (t) => {
  // A and B both claim a, which stays with the first holder, A. Nobody holds b, so it goes to the
  // end of A, and the result is 'ab'. B is then empty without a pin and goes. C named a tab that
  // is missing, so it is kept as a placeholder. The second listPanel exceeds the limit for its
  // kind.
  const stored = treeOf(row(['A', 'B', 'C', column(['listPanel', 'listPanel2'])]), {
    A: ['a'],
    B: ['a'],
    C: ['lost'],
  });
  const { layout, tabs, store } = await windowWith(t, stored, ['a', 'b']);
  assert.deepEqual(
    layout.panels.map(({ id }) => id),
    ['A', 'C', 'listPanel'],
  );
  assert.deepEqual(tabs(), ['ab', '', '']);
  // Receiving b makes C an ordinary panel: the pass keeps pins only for panels that are still
  // empty. When b closes, C is therefore removed, and the remaining '' is the tab list.
  layout.attachTabToPanel('terminal', 'b', 'C');
  await store.closeTab('b');
  assert.deepEqual(tabs(), ['a', ''], 'the first tab has ended the pin');
});

test('a panel shows another tab only when one was chosen there or its own has gone', async (t) => {
  const machines = { tabIds: [...'abc'], activeTabId: 'b' };
  const panelTabs = { A: machines, filesystem: machines, monitor: machines };
  const stored = { ...treeOf(row(['chat', 'A', 'filesystem', 'monitor'])), panelTabs };
  const { layout, store } = await windowWith(t, stored, [...'abc']);
  const [chatId] = layout.getPanelTabIds('chat');
  const list = (ids: string) =>
    store.reconcileTerminalTabs({ terminals: [...ids].map((id) => listedTab(id)) });
  // The three letters are the tabs shown in A, filesystem and monitor. Once b has gone, filesystem
  // is expected to show c, which stood behind it, and neither the first tab a nor d, which the
  // user chose last in A.
  const steps: [act: () => unknown, shown: string][] = [
    [() => layout.setPanelActiveTab('monitor', 'c'), 'bbc'],
    [() => store.chat.createSession(), 'bbc'],
    [() => list('abcd'), 'bbc'],
    [() => layout.removePanel(layout.ensurePrimaryPanelForKind('listPanel')!), 'bbc'],
    [() => layout.attachTabToPanel('terminal', 'd', 'A'), 'dbc'],
    [() => list('acd'), 'dcc'],
    [() => list('a'), 'aaa'],
  ];
  for (const [act, shown] of steps) {
    act();
    // The method can be handed to map without its object because the store is made with autoBind.
    const [chat, ...others] = ['chat', 'A', 'filesystem', 'monitor'].map(layout.getPanelActiveTabId);
    assert.deepEqual([chat, others.join('')], [chatId, shown], String(act));
  }
});

test('tabs are reordered, moved and split off, and the moved one comes to the front', async (t) => {
  const { layout, store, tabs } = await windowWith(t, treeOf(row(['chat', 'A']), { A: [...'abc'] }), [
    ...'abc',
  ]);
  // The source stays 'A' even after c has moved to a panel of its own; commitTabDrop reads only
  // the kind and the id of the dragged tab.
  const drop = (tabId: string, target: Parameters<typeof layout.commitTabDrop>[1]) => {
    layout.commitTabDrop({ kind: 'terminal', tabId, sourcePanelId: 'A' }, target);
    return tabs().slice(1);
  };
  const at = (anchorTabId: string, position: 'before' | 'after') =>
    ({ panelId: 'A', direction: 'center', reorder: { anchorTabId, position } }) as const;
  assert.deepEqual(drop('b', at('a', 'before')), ['bac']);
  assert.deepEqual([layout.getPanelActiveTabId('A'), store.activeTerminalId], ['b', 'b']);
  assert.deepEqual(drop('b', at('a', 'after')), ['abc']);
  // An anchor that the panel does not hold puts the tab at the end, so abc becomes bca.
  assert.deepEqual(drop('a', at('unknown', 'before')), ['bca']);
  assert.deepEqual(drop('a', { panelId: 'chat', direction: 'center' }), ['bca']);
  // A drop at an edge opens a panel without pinning it. That is why the next drop, which takes c
  // back to A, leaves no empty panel behind.
  assert.deepEqual(drop('c', { panelId: 'A', direction: 'bottom' }), ['ba', 'c']);
  assert.deepEqual(drop('c', { panelId: 'A', direction: 'center' }), ['bac']);
  // Shrinking the window does not touch the tree. It only makes the next split impossible, so the
  // drop changes nothing and c stays in A.
  layout.setViewport(600, 170);
  assert.deepEqual(drop('c', { panelId: 'A', direction: 'bottom' }), ['bac'], 'no room');
});

test('the preview is the place that the drop gives', async (t) => {
  const { layout } = await windowWith(t, treeOf(row(['chat', 'A', 'listPanel'], [30, 50, 20])), ['a']);
  const { drag } = layout;
  // Each round starts from the tree that the previous drop left. The preview is read before the
  // commit, while the old arrangement still stands.
  for (const direction of ['top', 'center', 'right'] as const) {
    drag.startDragging({ type: 'panel', panelId: 'A' });
    drag.setDropTarget({ panelId: 'listPanel', direction });
    const preview = drag.dropPreviewRect;
    drag.commitDragging();
    assert.deepEqual(layout.getPanelRect('A'), preview);
  }
  drag.startDragging({ type: 'externalPanel', kind: 'listPanel' });
  drag.setDropTarget({ panelId: 'chat', direction: 'top' });
  assert.equal(drag.dropPreviewRect, null, 'there is one already');
});

test('a new panel of a kind goes beside the focused one, the tab list to the far left', async (t) => {
  const { layout } = await windowWith(t, treeOf(row(['chat', 'A'])), ['a']);
  layout.ensurePrimaryPanelForKind('listPanel');
  // Chat is halved twice, from 50 to 25 for the list and to 12.5 for the monitor. At 1600 px that
  // last share would be 200 px, below the 292 px that chat needs; at 3000 px it is 375.
  layout.setViewport(3000, 1000);
  layout.ensurePrimaryPanelForKind('monitor');
  assert.equal(outline(layout.tree.root, 'kind'), 'row(listPanel 25, chat 12.5, monitor 12.5, terminal 50)');
  layout.setViewport(300, 170);
  assert.equal(layout.ensurePrimaryPanelForKind('filesystem'), null);
  // Removal skips the size validation that applyTree makes, so it works even here, where no split
  // is possible.
  layout.removePanel('A');
  assert.equal(layout.panels.length, 3, 'a panel goes although the rest does not fit');
});

test('a new panel finds room wherever there is some, and the tab list is always given it', async (t) => {
  const narrow = row(['chat', column(['A', 'B']), 'filesystem'], [50, 25, 25]);
  const { layout } = await windowWith(t, treeOf(narrow, { A: ['a'] }), ['a']);
  // A quarter of 1320 px is 330, too little to halve for the focused filesystem panel. Chat has
  // 660 px, so the search moves on and splits that one to the right before it tries any bottom
  // edge.
  layout.setViewport(1320, 700);
  layout.setFocusedPanel('filesystem');
  layout.ensurePrimaryPanelForKind('monitor');
  assert.match(outline(layout.tree.root, 'kind'), /^row\(chat 25, monitor 25, column/);
  layout.removePanel(layout.getPrimaryPanelId('monitor')!);
  layout.setViewport(900, 700);
  // The share of 1 is raised to the least width of chat, so chat cannot be halved for the list.
  // The list then gets in by the second way, which raises every panel to its minimum and takes the
  // room from the others.
  layout.setSplitSizes(layout.tree.root.id, [1, 60, 39]);
  layout.ensurePrimaryPanelForKind('listPanel');
  const [list, chat] = layout.panels.map(({ id }) => Math.round(layout.getPanelRect(id)!.width));
  assert.ok(list >= 128 && chat >= 292, `${list} and ${chat} px`);
});

test('a panel that has become too small stands in the way of no other', async (t) => {
  // Chat gets a quarter of 1056 px, which is 264 and already under its minimum of 292. It cannot
  // be split itself, but A still can, because validation compares the new tree with the current
  // one.
  const { layout } = await windowWith(t, treeOf(row(['chat', 'A'], [25, 75])), ['a']);
  layout.setViewport(1056, 800);
  const right = toSplitPlacement('right');
  assert.deepEqual(
    ['chat', 'A'].map((id) => layout.canSplitPanel(id, 'terminal', right)),
    [false, true],
  );
});

test('a saved layout without an editor asks before it closes one with unsaved text', async (t) => {
  const { layout, store } = await windowWith(t, treeOf(row(['A', 'fileEditor'])), ['a']);
  const { persistence } = layout;
  persistence.loadSlots({ savedLayouts: [{ slotNumber: 1, snapshot: { v2: treeOf('A') } }] });
  store.fileEditor.restoreSnapshot({ terminalId: 'a', filePath: '/motd', mode: 'text', dirty: true });
  for (const agrees of [false, true]) {
    // Not awaited yet, because the promise settles only after the question about the unsaved text
    // is answered. The refusal comes first in the loop, as it must leave both panels and the text
    // for the second round.
    const applying = persistence.applySavedLayoutSlot('layout-slot-1');
    assert.ok(store.fileEditor.asksToDiscard);
    store.fileEditor.answerDiscard(agrees);
    assert.equal(await applying, agrees);
    assert.deepEqual([layout.panels.length, store.fileEditor.dirty], agrees ? [1, false] : [2, true]);
  }
});

test('in a window that has become too small for one panel the dividers of the others still move', async (t) => {
  const stacked = column(['A', 'B']);
  const { layout } = await windowWith(t, treeOf(row(['listPanel', stacked], [10, 90]), { A: ['a'] }), ['a']);
  const share = (percent: number) => {
    layout.setSplitSizes(stacked.id, [percent, 100 - percent]);
    return outline(layout.tree.root);
  };
  // The list has 10 percent, which was 160 px at the start and is 100 px now, too narrow for it.
  // Moving the divider between A and B must still pass, with a share of 2 raised to the 9 that A
  // needs.
  layout.setViewport(1000, 1000);
  assert.equal(share(30), 'row(listPanel 10, column(A 30, B 70) 90)');
  assert.equal(share(2), 'row(listPanel 10, column(A 9, B 91) 90)');
});

test('an equal pass and a moving divider wake nobody who reads panels and tabs', async (t) => {
  const { layout } = await windowWith(t, treeOf(row(['chat', 'A'])), ['a']);
  const { tree } = layout;
  layout.syncPanelBindings();
  assert.equal(layout.tree, tree);
  let runs = 0;
  // The first run counts as one. Moving the divider replaces the tree, but the list of panels
  // compares as equal, and the tab bindings and the focus are unchanged, so the count must stay
  // there.
  t.after(
    autorun(() => [
      runs++,
      layout.getPanelTabIds('A'),
      layout.getPrimaryPanelId('chat'),
      layout.focusedPanelId,
    ]),
  );
  layout.setSplitSizes(tree.root.id, [1, 99]);
  assert.equal(Math.round(layout.getPanelRect('chat')!.width), 292);
  assert.equal(runs, 1);
});

test('nothing is written before the stored layout is read', async (t) => {
  const { host, newWindow } = standInPage(t);
  const { layout } = newWindow();
  layout.ensurePrimaryPanelForKind('monitor');
  assert.equal(await layout.persistence.saveCurrentLayoutSlot(), null);
  layout.persistence.flushPendingSaveSync();
  t.mock.timers.tick(1000);
  assert.deepEqual(host.requests('settings:set'), []);
});

test('a burst is written once, a held divider when it is let go, and only the last answer counts', async (t) => {
  const { layout, store, host, rest, writes, logged } = await windowWith(t, treeOf(row(['chat', 'A'])), [
    'a',
  ]);
  // Holds back the answers to writes, so the test can settle them in any order. The indexes follow
  // the writes: 0 carries the share 40, 1 carries 60 and 2 carries 50.
  const answers = host.defer('settings:set');
  const resize = (share: number) => layout.setSplitSizes(layout.tree.root.id, [share, 100 - share]);
  resize(30);
  await rest(100);
  // Starts the delay anew: 119 ms later nothing has been sent, although 219 ms have passed since
  // the first change. One more millisecond sends a single write.
  resize(40);
  await rest(119);
  assert.equal(writes().length, 0);
  await rest(1);
  layout.persistence.holdWrites();
  resize(60);
  await rest(1000);
  assert.equal(writes().length, 1);
  layout.persistence.releaseWrites();
  await rest();
  // The newer write is answered first. The late answer to the older one must not put the share
  // back to 40.
  answers[1].resolve();
  answers[0].resolve();
  await rest();
  assert.deepEqual(store.settings?.layout.panelSizes, [60, 40]);
  resize(50);
  await rest();
  answers[2].reject(new Error('The disk is full.'));
  await rest();
  assert.ok(logged.includes('[Layout] Saving the layout failed:'));
});

test('the active slot follows the layout, and a slot brings back its panels and its closed chats', async (t) => {
  const { layout, store, tabs } = await windowWith(t, treeOf(row(['chat', 'A'])), ['a']);
  const [{ id: blankChatId }] = store.chat.sessions;
  store.materializeTransferredTabs('chat', ['x', 'y']);
  store.chat.closeSession(blankChatId);
  const { persistence } = layout;
  const first = await persistence.saveCurrentLayoutSlot();
  // The first slot is active at this point, so it takes over the new sizes; that is why it later
  // comes back as 30 and 70 and not as it was when saved.
  layout.setSplitSizes(layout.tree.root.id, [30, 70]);
  const second = await persistence.saveCurrentLayoutSlot();
  // These two changes go to the second slot, which is now the active one. No timer ticks before
  // the first slot is applied, yet the second must already hold them. Applying the first slot also
  // opens the closed chat y again.
  store.chat.closeSession('y');
  layout.removePanel('A');

  assert.equal(await persistence.applySavedLayoutSlot(first!.id), true);
  assert.deepEqual([outline(layout.tree.root), tabs()], ['row(chat 30, A 70)', ['xy', 'a']]);
  assert.deepEqual(persistence.savedLayoutSlots[1].snapshot.v2.panelTabs?.chat.tabIds, ['x']);
  assert.equal(await persistence.deleteSavedLayoutSlot(first!.id), true);
  assert.deepEqual([persistence.activeSavedLayoutId, tabs()], [null, ['xy', 'a']]);
  await persistence.applySavedLayoutSlot(second!.id);
  assert.equal(outline(layout.tree.root), 'chat');
});

test('a slot that is refused leaves the last change to be written', async (t) => {
  const { layout, rest, writes } = await windowWith(t, treeOf(row(['chat', 'A'])), ['a']);
  layout.persistence.loadSlots({
    savedLayouts: [{ slotNumber: 1, snapshot: { v2: treeOf(row([...'ABCDEF'])) } }],
  });
  // Leaves a debounced write waiting. The refused slot, whose six panels do not fit side by side,
  // must neither cancel nor replace it.
  layout.setSplitSizes(layout.tree.root.id, [30, 70]);
  assert.equal(await layout.persistence.applySavedLayoutSlot('layout-slot-1'), false);
  await rest();
  assert.deepEqual(
    writes().map(([patch]) => patch.layout?.panelSizes),
    [[30, 70]],
  );
});

test('random work keeps the tree sound, and every tab in exactly one panel of its kind', async (t) => {
  const { layout, store } = await windowWith(t, treeOf(row(['chat', 'A'])), [...'abcdefghijklmnop']);
  layout.setViewport(5000, 3000);
  let seed = 1;
  const random = () => {
    // A fixed seed repeats the same run every time. The product stays below 2^53 and is therefore
    // exact, and the prime modulus keeps the seed from ever reaching 0, so random() lies strictly
    // between 0 and 1 and pick never reads past the end.
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647;
  };
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const nodesOf = (node: LayoutNode): LayoutNode[] => [
    node,
    ...(node.type === 'split' ? node.children.flatMap(nodesOf) : []),
  ];
  const TAB_KINDS = ['chat', 'terminal', 'filesystem', 'monitor'] as const;
  const EDGES = ['left', 'right', 'top', 'bottom'] as const;
  const somePanel = () => pick(layout.panels).id;
  const drag = (dragged: Parameters<typeof layout.drag.startDragging>[0]) => {
    layout.drag.startDragging(dragged);
    layout.drag.setDropTarget({ panelId: somePanel(), direction: pick([...EDGES, 'center'] as const) });
    layout.drag.commitDragging();
  };
  const split = () =>
    layout.splitPanel(somePanel(), pick([...TAB_KINDS, 'listPanel'] as const), toSplitPlacement(pick(EDGES)));
  // Splitting stands here twice, so it is chosen in two of seven steps and the tree can grow
  // against the removals.
  const steps = [
    split,
    split,
    () => layout.removePanel(somePanel()),
    () => drag({ type: 'panel', panelId: somePanel() }),
    () => {
      const kind = pick(TAB_KINDS);
      drag({ type: 'tab', tab: { kind, tabId: pick(store.getOwnedTabIds(kind)), sourcePanelId: '' } });
    },
    () => {
      const node = pick(nodesOf(layout.tree.root));
      // The random sizes do not add up to 100; setSplitSizes has to bring them into valid
      // percentages, which the sum below checks.
      if (node.type === 'split') layout.setSplitSizes(node.id, node.sizes.map(random));
    },
    () =>
      random() < 0.5 ? store.chat.createSession() : store.chat.closeSession(pick(store.chat.sessions).id),
  ];

  let mostPanels = 0;
  for (let step = 0; step < 3000; step++) {
    pick(steps)();
    const { tree } = layout;
    const nodes = nodesOf(tree.root);
    const ids = [...nodes.map(({ id }) => id), ...listPanels(tree).map(({ panel }) => panel.id)];
    assert.equal(new Set(ids).size, ids.length);
    // Without the current tree as a third argument nothing is excused for having been too small
    // before. The window keeps its size here, so every tree must fit it outright.
    assert.deepEqual(validateLayoutTree(tree, layout.viewport), { valid: true }, `step ${step}`);
    assert.ok(layout.getPanelKindById(tree.focusedPanelId!));
    assert.ok(layout.getPanelIdsByKind('listPanel').length <= 1);
    for (const node of nodes.filter((node) => node.type === 'split')) {
      assert.ok(node.children.length >= 2 && node.children.length === node.sizes.length);
      assert.ok(Math.abs(sum(node.sizes) - 100) < 1e-9);
    }
    // Kinds without a panel are left out, since their tabs have nowhere to stand. Comparing sorted
    // lists finds lost tabs as well as doubled ones, but says nothing about order.
    for (const kind of TAB_KINDS.filter(layout.getPrimaryPanelId)) {
      const shown = layout.getPanelIdsByKind(kind).flatMap(layout.getPanelTabIds);
      assert.deepEqual(shown.toSorted(), store.getOwnedTabIds(kind).toSorted(), `${kind} at step ${step}`);
    }
    mostPanels = Math.max(mostPanels, layout.panels.length);
  }
  // Shows that the run really reached the upper limit and never passed it. Adding or reordering
  // steps changes the random sequence, and with it possibly this peak.
  assert.equal(mostPanels, 32);
});
