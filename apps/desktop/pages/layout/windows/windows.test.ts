import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { row, treeOf } from '../../../tests/drivers/layoutSketch.ts';
import { listedTab, standInPage } from '../../../tests/drivers/standInWindow.ts';
import { IDLE_FILE_EDITOR } from '../../stores/editor/fileEditorSnapshot.ts';
import { buildLayoutMenu } from '../buildLayoutMenu.ts';
import { completeDrag, readDragData, stashDrag } from '../dragAndDrop/dragPayloads.ts';
import { dropForeignPanel, dropForeignTab, dropForeignTabOnZone } from '../dragAndDrop/drops.ts';
import type { LayoutTree } from '../tree/LayoutTree.ts';
import { Workspace } from '../Workspace.ts';
import { WorkspaceActions } from '../WorkspaceActions.ts';
import { DetachedWindows } from './DetachedWindows.ts';
import { WindowLink } from './WindowLink.ts';

const UNSAVED = {
  ...IDLE_FILE_EDITOR,
  terminalId: 'a',
  filePath: '/etc/motd',
  mode: 'text',
  content: 'x',
  dirty: true,
} as const;
/**
 * Marks a payload as coming from a window and a panel that do not exist in the workspace under
 * test.
 */
const FROM_ELSEWHERE = { sourceClientId: 'win-other', sourcePanelId: 'there' };

/**
 * Gives a started store for the given tree, with the objects that act on it. The stored layout and
 * the two terminals are put into the host before the page starts, so that the store begins with
 * them: 'a' as listed and 'b' as an exited ssh tab.
 */
async function workspaceWith(t: TestContext, tree: LayoutTree) {
  const page = standInPage(t);
  page.host.store({ layout: { v2: { ...tree } } });
  page.host.terminals = [listedTab('a'), listedTab('b', { type: 'ssh', runtimeState: 'exited' })];
  const store = await page.started();
  // Wide enough for panels to be split. Tests about a lack of room shrink it again.
  store.layout.setViewport(1600, 1000);
  const link = new WindowLink(store);
  // Messages to other windows are recorded and go nowhere; posted() gives their types in the order
  // of sending.
  const post = t.mock.method(link, 'postWindowingMessage', () => {});
  const posted = () => post.mock.calls.map((call) => call.arguments[0]?.type);
  const kinds = () => store.layout.panels.map(({ kind }) => kind);
  return {
    ...page,
    store,
    link,
    posted,
    kinds,
    actions: new WorkspaceActions(store),
    windows: new DetachedWindows(store),
  };
}

test('tabs leave only when their window has opened', async (t) => {
  const { store, host, windows, kinds } = await workspaceWith(t, treeOf(row(['A', 'monitor'])));
  // Holds back the answers. The calls collect in order, so opening[0] belongs to the first attempt
  // and opening[1] to the second.
  const opening = host.defer('windowing:openDetached');
  const refused = windows.detachPanelToWindow('A');
  opening[0].reject(new Error('No display.'));
  // Awaiting it must not throw: a window that fails to open is dealt with inside
  // detachPanelToWindow.
  await refused;
  const granted = windows.detachPanelToWindow('A');
  // The first attempt has failed and the second is still waiting, and neither may have taken a tab
  // away.
  assert.deepEqual(store.layout.getPanelTabIds('A'), ['a', 'b']);
  opening[1].resolve({ ok: true });
  await granted;
  // Once the window is open, panel A and the ownership of both terminals are gone, yet the monitor
  // panel still lists the two tabs.
  assert.deepEqual(
    [kinds(), store.getOwnedTabIds('terminal'), store.layout.getPanelTabIds('monitor')],
    [['monitor'], [], ['a', 'b']],
  );
});

test('a tab that never connected is started with its password before it leaves without it', async (t) => {
  const { store, host, shared, windows } = await workspaceWith(t, treeOf('A'));
  // This request is left without an answer, so the new tab stays in the middle of connecting while
  // it is moved.
  host.defer('terminal:createTab');
  host.handlers['windowing:openDetached'] = () => ({ ok: true });
  await store.saveSshConnection({
    id: 'db',
    name: 'db',
    host: 'db',
    port: 22,
    username: 'ops',
    authMethod: 'password',
    password: 'hunter2',
  });
  // The host already lists 'a', whereas the ssh tab is new. Only the new one should cause a
  // createTab request, hence the count of one below.
  for (const tabId of ['a', store.createSshTab('db')!])
    await windows.detachTabToWindow({ kind: 'terminal', tabId });
  assert.equal(host.requests('terminal:createTab').length, 1);
  assert.match(JSON.stringify(host.requests('terminal:createTab')), /hunter2/);
  // One shared text for each of the two windows. The password has gone to the host and must appear
  // in neither text.
  assert.equal(shared.texts.size, 2);
  assert.doesNotMatch([...shared.texts.values()].join(), /hunter2/);
});

for (const [hasRead, title] of [
  [false, 'goes along'],
  [true, 'stays here once that has read the text'],
] as const) {
  test(`what is typed while the editor’s window opens ${title}`, async (t) => {
    const workspace = await workspaceWith(t, treeOf(row(['A', 'fileEditor'])));
    const { store, host, shared, windows, kinds } = workspace;
    host.handlers['windowing:openDetached'] = () => ({ ok: true });
    store.fileEditor.restoreSnapshot(UNSAVED);
    // Not awaited yet, so that the next lines run while the move is still under way.
    const detaching = windows.detachPanelToWindow('fileEditor');
    // An emptied store of texts stands for a new window that has already picked up its contents.
    if (hasRead) shared.texts.clear();
    store.fileEditor.updateContent('xy');
    await detaching;
    // If the text was still unread, the edit travels with it: the editor panel goes and the
    // content here is empty. If it was read, the new window has the older 'x', so the panel and
    // 'xy' stay here.
    const left = hasRead ? [['terminal', 'fileEditor'], 'xy'] : [['terminal'], ''];
    assert.deepEqual([kinds(), store.fileEditor.content], left);
    assert.equal([...shared.texts.values()].join().includes('"content":"xy"'), !hasRead);
    // Holds in both cases, since the edit lives on in one of the two windows.
    assert.ok(!store.fileEditor.asksToDiscard, 'nothing is lost');
  });
}

test('a connection for which the window has no room opens in a window of its own', async (t) => {
  const { store, host } = await workspaceWith(t, treeOf('chat'));
  const opening = host.defer('windowing:openDetached');
  host.handlers['terminal:createTab'] = ({ id }) => ({ id });
  // Not kept in a variable: the test needs just what constructing it sets up on the store.
  new Workspace(store);
  await store.saveSshConnection({
    id: 'db',
    name: 'db',
    host: 'db',
    port: 22,
    username: 'ops',
    authMethod: 'password',
  });
  // Shrunk before the tab is made, so that no terminal panel fits beside the chat.
  store.layout.setViewport(400, 180);
  const tabId = store.createSshTab('db')!;
  await host.settled();
  opening[0].resolve({ ok: true });
  await host.settled();
  // The tab stops being this window's own after the host has confirmed the new window.
  assert.equal(store.getOwnedTabIds('terminal').includes(tabId), false);
});

test('a panel from another window is taken, and its source told, only with its contents', async (t) => {
  const workspace = await workspaceWith(t, treeOf('A'));
  const target = { panelId: 'A', direction: 'left' } as const;
  // Neither this payload nor the next has contents: the editor lacks its snapshot, the chat its
  // tabs. Nothing may be added, and the source must not be told to let go.
  await dropForeignPanel(workspace, { ...FROM_ELSEWHERE, kind: 'fileEditor' }, target);
  await dropForeignPanel(workspace, { ...FROM_ELSEWHERE, kind: 'chat' }, target);
  assert.deepEqual([workspace.kinds(), workspace.posted()], [['terminal'], []]);
  // The first snapshot brings the panel in. The second meets an editor that already holds 'first',
  // so it changes nothing and sends no second message.
  for (const content of ['first', 'second']) {
    await dropForeignPanel(
      workspace,
      { ...FROM_ELSEWHERE, kind: 'fileEditor', fileEditorSnapshot: { ...UNSAVED, content } },
      target,
    );
  }
  assert.deepEqual([workspace.kinds(), workspace.posted()], [['fileEditor', 'terminal'], ['panel-moved']]);
  assert.equal(workspace.store.fileEditor.content, 'first');
});

test('a tab from another window falls back on its kind’s panel, and without one stays where it was', async (t) => {
  const workspace = await workspaceWith(t, treeOf('chat'));
  const { layout } = workspace.store;
  // Leaves 'b' as the only terminal owned here, as if 'a' were shown by another window.
  workspace.store.suppressTabs('terminal', ['a']);
  layout.setViewport(400, 180);
  const target = { panelId: 'chat', direction: 'left' } as const;
  // There is no room to split the chat and no terminal panel to fall back on, so the tab is not
  // taken.
  dropForeignTab(workspace, { ...FROM_ELSEWHERE, kind: 'terminal', tabId: 'a' }, target);
  dropForeignTabOnZone(workspace, { ...FROM_ELSEWHERE, kind: 'monitor', tabId: 'a' }, 'trash');
  assert.deepEqual([workspace.store.getOwnedTabIds('terminal'), workspace.posted()], [['b'], []]);
  // The split has no room here either, but a chat panel exists, so the tab joins it and becomes
  // active.
  dropForeignTab(workspace, { ...FROM_ELSEWHERE, kind: 'chat', tabId: 'y' }, target);
  assert.deepEqual(layout.getPanelActiveTabId('chat'), 'y');
  // A foreign terminal dropped on the trash is taken over first and then waits here for its
  // closing to be confirmed. With the chat tab before it, that makes two 'tab-moved' messages.
  dropForeignTabOnZone(workspace, { ...FROM_ELSEWHERE, kind: 'terminal', tabId: 'a' }, 'trash');
  await setImmediate();
  assert.deepEqual(
    [workspace.actions.pendingTerminalCloseIds, workspace.posted()],
    [['a'], ['tab-moved', 'tab-moved']],
  );
});

test('a drag carries a token where the stash holds the rest, and is read only under its own type or prefix', (t) => {
  standInPage(t);
  const panelPayload = { ...FROM_ELSEWHERE, kind: 'fileEditor', fileEditorSnapshot: UNSAVED } as const;
  const slim = stashDrag({ dragKind: 'panel', panelPayload });
  // The word comes from the file path in the snapshot; its absence shows that the contents stayed
  // in the stash. completeDrag then puts them back.
  assert.doesNotMatch(JSON.stringify(slim), /motd/);
  assert.partialDeepStrictEqual(completeDrag(slim), { panelPayload });
  const json = JSON.stringify({ ...FROM_ELSEWHERE, kind: 'chat', tabId: 'x' });
  // Imitates the data of a drop event, with one text for each type.
  const read = (texts: Record<string, string>) =>
    readDragData({ types: Object.keys(texts), getData: (type) => texts[type] ?? '' })?.dragKind;
  assert.equal(read({ 'application/x-korvash-layout-tab': '', 'text/plain': `korvash-tab:${json}` }), 'tab');
  // Valid JSON without the prefix is some other program's text and is not taken for a tab.
  assert.equal(read({ 'text/plain': json }), undefined);
  // Broken data under the own type ends the reading, even though the plain text beside it could be
  // read.
  assert.equal(
    read({ 'application/x-korvash-layout-tab': '{', 'text/plain': `korvash-tab:${json}` }),
    undefined,
  );
});

test('the layout menu offers what the kind and the tab allow', async (t) => {
  const { store, actions } = await workspaceWith(t, treeOf(row(['A', 'monitor'], [85, 15])));
  // Builds the menu afresh from the current layoutMenu and joins the labels of the enabled items,
  // so one string shows both choice and order.
  const offered = () =>
    buildLayoutMenu(store, actions, actions.layoutMenu!)
      .flat()
      .flatMap((item) => (item.enabled ? item.labelKey : []))
      .join(' ');
  const enabled = (panelId: string, targetTabId: string | null) => {
    actions.setLayoutMenu({ panelId, targetTabId, x: 0, y: 0 });
    return offered();
  };
  const ofTerminalTab =
    'rename closeTab closeOtherTabs closeAllTabs splitUp splitDown splitLeft splitRight closePanel';
  assert.equal(enabled('A', 'a'), ofTerminalTab);
  assert.equal(enabled('A', 'b'), `reconnectTab ${ofTerminalTab}`);
  // The connection is back just as the user goes to click.
  store.reconcileTerminalTabs({ terminals: [listedTab('a'), listedTab('b', { type: 'ssh' })] });
  // The menu has not been opened again, so it keeps the item it had on opening and nothing shifts
  // under the pointer. Opening it anew, as the next line does, drops the item.
  assert.equal(offered(), `reconnectTab ${ofTerminalTab}`);
  assert.equal(enabled('A', 'b'), ofTerminalTab);
  // The monitor has 15 parts of 100, about 240 of the 1600 pixels, and is offered no split to the
  // left or right. Its tabs can be neither renamed nor closed from here.
  assert.equal(enabled('monitor', 'b'), 'splitUp splitDown closePanel');
  assert.equal(enabled('monitor', null), 'closePanel');
  actions.requestClosePanel('monitor');
  await setImmediate();
  // A is now the last panel, so closePanel is no longer offered, and without a target tab only
  // closing all tabs remains.
  assert.equal(enabled('A', null), 'closeAllTabs');
});

test('when a panel is closed, the keys go along with its tabs', async (t) => {
  const { store, actions } = await workspaceWith(
    t,
    treeOf(row(['filesystem', 'A', 'B']), { A: ['a'], B: ['b'] }),
  );
  // The focus must be on the panel that closes. Its tab 'b' moves to A, and the focus has to
  // follow it there and not go to the filesystem panel.
  store.layout.setFocusedPanel('B');
  actions.requestClosePanel('B');
  await setImmediate();
  assert.equal(store.layout.focusedPanelId, 'A');
});
