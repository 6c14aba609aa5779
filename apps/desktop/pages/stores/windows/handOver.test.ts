import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listedTab, standInPage } from '../../../tests/drivers/standInWindow.ts';
import { AppStore } from '../AppStore.ts';
import { buildDetachedLayoutTree, openDetachedWindowState } from './detachedWindowState.ts';
import { clearTabDragState, makeDragToken, readTabDragState, stashTabDragState } from './dragState.ts';
import { collectWindowingTerminalTabSnapshots } from './terminalTabSnapshots.ts';
import { createWindowingChannel } from './windowingChannel.ts';

/**
 * One marker in each credential field lets a single text search find any that got through.
 */
const SECRETS = { password: 'SECRET', privateKey: 'SECRET', passphrase: 'SECRET' };
const HOP = { host: 'hop', port: 22, username: 'ada', authMethod: 'password' as const, ...SECRETS };
const PROXY = {
  id: 'proxy',
  name: 'proxy',
  type: 'socks5' as const,
  host: 'proxy',
  port: 1080,
  password: 'SECRET',
};

test('a detached window shows what it was handed, also after a reload, and no secret is stored on the way', async (t) => {
  const { host, shared, started, newWindow } = standInPage(t);
  // Credentials now also sit in the jump host and, one level deeper, in its proxy and its own hop,
  // so stripping only the top level would fail the test.
  const jumpHost = { ...HOP, proxy: PROXY, jumpHost: HOP };
  host.store({
    connections: { ssh: [{ ...HOP, id: 'db', name: 'db', proxyId: 'proxy', jumpHost }], proxies: [PROXY] },
  });
  host.terminals = [listedTab('stays')];
  host.handlers['windowing:openDetached'] = () => ({ ok: true });
  const main = await started();
  const id = main.createSshTab('db')!;
  const opened = await openDetachedWindowState({
    sourceClientId: main.windowClientId,
    layoutTree: buildDetachedLayoutTree('terminal', { tabIds: [id] }),
    createdAt: 1,
    terminalTabs: collectWindowingTerminalTabSnapshots(main, [id, 'unknown']),
  });
  assert.ok(opened);
  // Has to run before the detached window starts, whose first read empties the shared store.
  // Finding jumpHost proves that the config travelled, so the absence of SECRET means something.
  assert.match([...shared.texts.values()].join(), /"jumpHost"/);
  assert.doesNotMatch([...shared.texts.values()].join(), /SECRET/);

  const [token, source] = host.requests('windowing:openDetached')[0]!;
  const detached = await started(
    newWindow(`?windowRole=detached&detachedStateToken=${token}&sourceClientId=${source}`),
  );
  // A second AppStore without newWindow plays the reload: the window's own store is still there,
  // with its client id and the state.
  const reloaded = await started(new AppStore());
  assert.deepEqual([shared.texts.size, reloaded.windowClientId], [0, detached.windowClientId]);
  assert.notEqual(detached.windowClientId, main.windowClientId);
  // The host lists 'stays' as well, yet the detached window shows only the tab that it was handed.
  for (const store of [detached, reloaded]) {
    assert.deepEqual(
      [store.collectAssignedTabsByKind().terminal, store.getOwnedTabIds('monitor')],
      [[id], [id]],
    );
  }

  assert.deepEqual(detached.getTerminalTab(id)?.config, { type: 'ssh', id, title: 'db', cols: 80, rows: 24 });
  const { config } = main.getTerminalTab(id)!;
  // The snapshot from the detached window brings just the outline checked above, which must not
  // replace the fuller config that main has kept.
  main.materializeTransferredTabs('terminal', [id], {
    terminalTabs: collectWindowingTerminalTabSnapshots(detached, [id]),
  });
  assert.deepEqual(main.getTerminalTab(id)?.config, config);

  reloaded.suppressTabs('terminal', [id]);
  const own = reloaded.createLocalTab();
  assert.deepEqual(reloaded.getOwnedTabIds('filesystem'), [own]);
});

test('when no window opens for a file, nothing is left behind and the file opens here', async (t) => {
  const { host, shared, started } = standInPage(t);
  host.terminals = [listedTab('tab')];
  host.handlers['filesystem:readFileBase64'] = (_tab, path) => ({
    path,
    contentBase64: 'AA==',
    size: 1,
    mimeType: 'image/png',
  });
  const store = await started();
  assert.equal(await store.openFileEditorFromFileSystem('tab', '/a.png'), true);
  // The state is stashed before the host is asked, so one request and an empty store show that the
  // failure cleaned up after itself.
  assert.deepEqual([host.requests('windowing:openDetached').length, shared.texts.size], [1, 0]);
  assert.equal(store.fileEditor.previewDataUrl, 'data:image/png;base64,AA==');
});

test('a drag stash holds only what normalises', (t) => {
  standInPage(t);
  const token = makeDragToken('tab');
  const payload = { sourceClientId: 'win', sourcePanelId: 'panel', kind: 'chat' as const, tabId: 'tab' };
  // A blank token gives no key and a blank tabId does not normalize.
  assert.deepEqual(
    [stashTabDragState(' ', payload), stashTabDragState(token, { ...payload, tabId: ' ' })],
    [false, false],
  );
  // Stored in normalized form, so ' tab ' reads back as 'tab'.
  assert.ok(stashTabDragState(token, { ...payload, tabId: ' tab ' }));
  assert.deepEqual(readTabDragState(token), payload);
  clearTabDragState(token);
  assert.equal(readTabDragState(token), null);
});

test('a windowing message reaches the other window', async (t) => {
  const [sender, receiver] = [createWindowingChannel(), createWindowingChannel()];
  // An open BroadcastChannel would keep the Node process alive.
  t.after(() => [sender.close(), receiver.close()]);
  // The handler is in place before the post, because a message is not kept for late listeners.
  const received = new Promise((resolve) => {
    receiver.onmessage = resolve;
  });
  sender.postMessage({ type: 'drag-end', sourceClientId: 'win' });
  assert.deepEqual(await received, { data: { type: 'drag-end', sourceClientId: 'win' } });
});
