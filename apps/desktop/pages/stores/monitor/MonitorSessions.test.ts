import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listedTab, standInPage, storedPanels } from '../../../tests/drivers/standInWindow.ts';

const remote = (id: string, runtimeState: 'ready' | 'initializing') =>
  listedTab(id, { type: 'ssh', runtimeState, monitorIdentity: 'ssh://ada@db:22' });

test('a machine is sampled once one of its tabs is ready, through that tab, until it is switched off', async (t) => {
  const { host, started } = standInPage(t);
  host.uiSettings = { ...host.uiSettings, monitorEnabledSources: ['local', ' local://default ', ''] };
  host.terminals = [remote('slow', 'initializing'), remote('quick', 'initializing')];
  host.store(storedPanels({ monitor: ['slow', 'quick'] }));
  const store = await started();
  assert.deepEqual(
    [host.requests('monitor:subscribe').flat(), host.requests('monitor:start')],
    [['slow', 'quick'], []],
  );
  assert.deepEqual(host.uiSettings.monitorEnabledSources, ['local://default', 'ssh://ada@db:22']);

  const terminals = [remote('slow', 'initializing'), remote('quick', 'ready')];
  host.push('terminal:tabs', { terminals });
  assert.deepEqual(host.requests('monitor:start'), [
    ['quick', 3500],
    ['slow', 3500],
  ]);

  store.setMonitorEnabled('slow', false);
  host.push('terminal:tabs', { terminals });
  assert.equal(store.isMonitorSourceEnabled('quick'), false);
  assert.deepEqual(
    [host.requests('monitor:stop').flat(), host.requests('monitor:unsubscribe')],
    [['quick', 'slow'], []],
  );
});

test('a choice made before the host has named the machine holds for that name', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [listedTab('on', { type: 'ssh' }), listedTab('off', { type: 'ssh' })];
  host.store(storedPanels({ monitor: ['on', 'off'] }));
  const store = await started();
  store.setMonitorEnabled('off', false);
  store.reconcileTerminalTabs({
    terminals: host.terminals.map((tab) => ({ ...tab, monitorIdentity: `ssh://${tab.id}` })),
  });
  assert.deepEqual(store.monitorEnabledSources, ['ssh://on']);
});

test('a new monitor panel gets samples at once, keeps 64 of them and outlasts a failed one', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [listedTab('a')];
  const store = await started();
  host.push('monitor:snapshot', { terminalId: 'a', timestamp: 0 });
  assert.equal(store.getMonitorTerminalState('a'), null);

  store.layout.ensurePrimaryPanelForKind('monitor');
  const network = [1, 2, Number.NaN].map((rate) => ({
    interface: 'eth',
    rxBytesPerSec: rate,
    txBytesPerSec: 0,
  }));
  for (let timestamp = 1; timestamp <= 65; timestamp++) {
    host.push('monitor:snapshot', { terminalId: 'a', timestamp, cpu: { usagePercent: timestamp }, network });
  }
  host.push('monitor:snapshot', { terminalId: 'a', timestamp: 66, error: 'timed out' });
  const { snapshot, lastError, cpuHistory, memoryHistory, rxHistory } = store.getMonitorTerminalState('a')!;
  assert.deepEqual(
    [snapshot?.timestamp, lastError, cpuHistory.length, cpuHistory[0], memoryHistory, rxHistory[0]],
    [65, 'timed out', 64, 2, [], 3],
  );
  for (const runtimeState of ['exited', 'ready'] as const)
    host.push('terminal:tabs', { terminals: [listedTab('a', { runtimeState })] });
  assert.equal(store.getMonitorTerminalState('a')?.lastError, null);

  store.suppressTabs('monitor', ['a']);
  assert.deepEqual([store.getMonitorTerminalState('a'), host.requests('monitor:stop').length], [null, 2]);
});

test('the dashboard has every machine sampled while it is open', async (t) => {
  const { host, started } = standInPage(t);
  host.terminals = [listedTab('a')];
  const store = await started();
  store.openDashboard();
  assert.deepEqual(host.requests('monitor:start'), [['a', 3500]]);
  store.closeOverlay();
  assert.deepEqual(host.requests('monitor:stop'), [['a']]);
});
