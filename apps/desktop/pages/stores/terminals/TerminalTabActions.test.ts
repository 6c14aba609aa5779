import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listedTab, standInPage, storedPanels } from '../../../tests/drivers/standInWindow.ts';
import type { AppStore } from '../AppStore.ts';

const titles = (store: AppStore) => store.terminalTabs.map(({ title }) => title);
/**
 * With an empty name the title is made from user and host: the last test expects 'ada@db'.
 */
const DB = {
  id: 'db',
  name: '',
  host: 'db',
  port: 22,
  username: 'ada',
  authMethod: 'password' as const,
  password: 'secret',
};

test("the host's list decides membership and order; the window keeps what only it knows", async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [listedTab('a'), listedTab('gone')];
  host.store({ connections: { ssh: [{ ...DB, proxyId: 'none' }] } });
  const store = await started();
  const id = store.createSshTab('db')!;
  assert.equal(store.createSshTab('none'), null);
  const unchanged = store.getTerminalTab('a');

  // Drops 'gone' and gives the new tab the title 'x' and the identity 'm', both of which the next
  // list must not erase.
  store.reconcileTerminalTabs({
    terminals: [listedTab(id, { type: 'ssh', title: 'x', monitorIdentity: 'm' }), listedTab('a')],
  });
  // Titles are allotted in list order: 'a' keeps its own, the SSH tab finds 'a' taken and falls
  // back to its earlier 'x', 'b' has no earlier title and becomes 'a (1)', and 'c' is titled by
  // its id. The width of 0 gives way to the held 100.
  host.push('terminal:tabs', {
    terminals: [
      listedTab('a'),
      listedTab(id, { type: 'ssh', title: 'a', cols: 0 }),
      listedTab('b', { title: 'a' }),
      listedTab('c', { title: '' }),
    ],
  });
  assert.deepEqual(titles(store), ['a', 'x', 'a (1)', 'c']);
  const { config, connectionRef, monitorIdentity } = store.getTerminalTab(id)!;
  assert.deepEqual(config, {
    type: 'ssh',
    id,
    title: 'x',
    cols: 100,
    rows: 30,
    entryId: 'db',
    host: 'db',
    port: 22,
    username: 'ada',
    authMethod: 'password',
    password: 'secret',
    tunnels: [],
  });
  assert.deepEqual([connectionRef, monitorIdentity], [{ type: 'ssh', entryId: 'db' }, 'm']);
  // Strict equality compares identity here, so a rebuilt record with equal fields would fail.
  assert.equal(store.getTerminalTab('a'), unchanged);
});

test('a new tab stays until the host has listed it, its start has failed or it was closed', async (t) => {
  const { host, started } = standInPage(t);
  const store = await started();
  const [first] = store.terminalTabs;
  const closed = store.createLocalTab();
  const failed = store.createLocalTab(null, { startRuntime: true });
  host.push('terminal:tabs', { terminals: [listedTab('other')] });
  assert.deepEqual(titles(store), ['other', 'Local', 'Local (1)', 'Local (2)']);
  await host.settled();
  assert.equal(store.getTerminalTab(failed)?.runtimeState, 'exited');

  // While the kill is pending the id counts as closing, so the next list cannot bring the tab
  // back. That list also drops the failed tab, whose failed start ended its protection as
  // unlisted.
  host.defer('terminal:kill');
  store.closeTab(closed);
  host.push('terminal:tabs', { terminals: [listedTab(closed), listedTab(first!.id, { title: 'Local' })] });
  assert.deepEqual(titles(store), ['Local']);
  host.push('terminal:tabs', { terminals: [] });
  assert.deepEqual([titles(store), store.activeTerminalId], [[], null]);
});

test('closing the active tab activates the next one, else the one before', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = ['a', 'b', 'c'].map((id) => listedTab(id));
  const store = await started();
  store.setActiveTerminal('b');
  // Closing 'b' at index 1 moves 'c' into its place; closing 'c' leaves nothing at index 1, so the
  // last tab, 'a', takes over.
  for (const heir of ['c', 'a', null]) {
    await store.closeTab(store.activeTerminalId!);
    assert.equal(store.activeTerminalId, heir);
  }
  assert.deepEqual(host.requests('terminal:kill').flat(), ['b', 'c', 'a']);
});

test('only an exited SSH tab reconnects, and a failure leaves it exited', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [
    listedTab('local', { runtimeState: 'exited' }),
    listedTab('up', { type: 'ssh' }),
    listedTab('down', { type: 'ssh', runtimeState: 'exited' }),
  ];
  const store = await started();
  // The refresh after a reconnect now fails, so 'down', already patched to 'initializing', has to
  // return to 'exited'. The other two are turned away before any request.
  host.refuse('terminal:list', 'gone');
  for (const { id } of host.terminals) assert.equal(await store.reconnectTerminal(id), false);
  assert.deepEqual(
    [host.requests('terminal:reconnect'), store.getTerminalTab('down')?.runtimeState],
    [[['down']], 'exited'],
  );
});

test('suppression hits one kind, and a background connection stays out of file panels', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [listedTab('a'), listedTab('b')];
  host.store({
    ...storedPanels({ terminal: ['a', 'b'], filesystem: ['a', 'b'] }),
    connections: { ssh: [DB] },
  });
  const store = await started();
  const id = store.createSshTab('db', null, { attachToPanel: false })!;
  store.suppressTabs('terminal', [' a ']);
  const { terminal, filesystem } = store.collectAssignedTabsByKind();
  assert.deepEqual(
    [terminal, filesystem, store.getTerminalTab(id)?.title],
    [['b', id], ['a', 'b'], 'ada@db'],
  );
  store.layout.attachTabToPanel('filesystem', id, 'filesystem');
  assert.deepEqual(store.layout.getPanelTabIds('filesystem'), ['a', 'b', id]);
  // Leaving 'a' out once clears its suppression, so it is owned again when it returns; the SSH tab
  // stays throughout as unlisted.
  host.push('terminal:tabs', { terminals: [listedTab('b')] });
  host.push('terminal:tabs', { terminals: [listedTab('a')] });
  assert.deepEqual(store.getOwnedTabIds('terminal'), ['a', id], 'the mark of a closed tab is forgotten');
});
