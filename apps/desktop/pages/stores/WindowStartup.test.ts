import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SETTLED_BARRIER } from '@tovrel/testing/desktop/StandInHost.ts';
import { listedTab, standInPage, storedPanels } from '../../tests/drivers/standInWindow.ts';
import { toastStore } from '../shell/state/toastStore.ts';

test('a second bootstrap joins the first, so every push is applied once', async (t) => {
  const { host, newWindow } = standInPage(t);
  const store = newWindow();
  await Promise.all([store.bootstrap(), store.bootstrap()]);
  const sessionId = store.chat.activeSessionId!;
  const messageId = store.chat.addMessage({ role: 'assistant', type: 'text', content: '' }, sessionId);
  host.push('agent:ui-update', { type: 'APPEND_CONTENT', sessionId, messageId, content: 'once' });
  // The message starts empty, so a push applied twice would make it 'onceonce', and a startup run
  // twice could leave two tabs.
  assert.deepEqual([store.chat.activeSession?.messages[0]?.content, store.terminalTabs.length], ['once', 1]);
});

test('a host that could not start is asked nothing more', async (t) => {
  const { host, started } = standInPage(t);
  host.handlers['historyMigration:waitUntilSettled'] = () => ({
    ...SETTLED_BARRIER,
    status: 'error',
    error: 'broken',
  });
  const store = await started();
  // The empty list shows that startup stopped before it asked for the settings.
  assert.deepEqual(
    [store.isBootstrapped, store.historyMigrationState?.error, host.requests('settings:get')],
    [false, 'broken', []],
  );
});

test('a failure while the barrier blocks is shown in its place', async (t) => {
  const { host, started } = standInPage(t);
  host.handlers['historyMigration:getState'] = () => ({
    ...SETTLED_BARRIER,
    status: 'running',
    blocking: true,
  });
  // The state read first says 'running'; the refused wait must then replace it with 'error' and
  // the text of the refusal.
  host.refuse('historyMigration:waitUntilSettled', 'host gone');
  const { status, error } = (await started()).historyMigrationState!;
  assert.deepEqual([status, error], ['error', 'host gone']);
});

test('without settings the window says why, still has a shell, and follows the host', async (t) => {
  const { host, started } = standInPage(t);
  host.refuse('settings:get', 'unreadable');
  const store = await started();
  assert.deepEqual(
    [store.isBootstrapped, store.settings, store.historyMigrationState?.status],
    [true, null, 'done'],
  );
  assert.equal(toastStore.items.at(-1)?.message, 'unreadable');
  // The pushed list lacks the window's own tab, which must outlast it: 'Local' stays, after
  // 'agents'.
  host.push('terminal:tabs', { terminals: [listedTab('agents')] });
  assert.deepEqual(
    store.terminalTabs.map(({ title }) => title),
    ['agents', 'Local'],
  );
});

test('the first tab adds no panel to a layout that the user has arranged', async (t) => {
  const { host, started } = standInPage(t);
  host.store(storedPanels({ chat: [] }));
  const store = await started();
  assert.deepEqual([store.terminalTabs.length, store.layout.getPrimaryPanelId('terminal')], [1, null]);
});

test('one version check runs at a time, and any other version raises the dialog', async (t) => {
  const { host, started } = standInPage(t);
  const checks = host.defer('version:check');
  const store = await started();
  await store.checkVersion();
  // Startup has sent this one request, which is still unanswered, so the call above added none.
  assert.equal(checks.length, 1);
  // The latest is older than the current one on purpose: a check for newer versions alone would
  // leave the dialog closed.
  checks[0]!.resolve({ currentVersion: '2.0.0', latestVersion: '1.0.0' } as never);
  await host.settled();
  assert.deepEqual([store.showVersionUpdateDialog, store.versionCheckInProgress], [true, false]);
});
