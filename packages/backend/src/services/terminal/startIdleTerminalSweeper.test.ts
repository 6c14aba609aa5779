import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate, setTimeout as sleep } from 'node:timers/promises';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodePtyBackend } from './local/NodePtyBackend.ts';
import { startIdleTerminalSweeper } from './startIdleTerminalSweeper.ts';
import type { TerminalService } from './TerminalService.ts';

const MINUTE_MS = 60_000;

/** Tabs that are open, and the listeners that hear of them. */
function fakeTerminals(t: TestContext, openIds: string[]) {
  t.mock.timers.enable({ apis: ['setInterval', 'Date'] });
  t.mock.method(console, 'info', () => {});
  const open = new Set(openIds);
  const busy = new Set<string>();
  const listeners: Record<'created' | 'data' | 'closed', (id: string) => void> = {
    created: () => {},
    data: () => {},
    closed: () => {},
  };
  const listen = (event: keyof typeof listeners) => (listener: (id: string) => void) => {
    listeners[event] = listener;
    return () => {};
  };
  const terminals = {
    getAllTerminals: () => [...open].map((id) => ({ id })),
    isRunTerminal: (id: string) => id === 'playbook',
    isBusy: (id: string) => busy.has(id),
    hasPortForwards: (id: string) => id === 'tunnel',
    holdsWork: async () => false,
    kill: (id: string) => open.delete(id),
    onTerminalCreated: listen('created'),
    onTerminalData: listen('data'),
    onTerminalClosed: listen('closed'),
  } as unknown as TerminalService;
  const pass = async (minutes: number) => {
    t.mock.timers.tick(minutes * MINUTE_MS);
    await setImmediate();
  };
  return { terminals, open, busy, listeners, pass };
}

test('only tabs that nobody and nothing uses are closed', async (t) => {
  const { terminals, open, busy, listeners, pass } = fakeTerminals(t, [
    'main',
    'tunnel',
    'old',
    'used',
    'backup',
  ]);
  t.mock.method(performance, 'now', () => Date.now());
  startIdleTerminalSweeper(terminals, { idleMinutes: 30, protectedIds: ['main'] });
  busy.add('backup');
  await pass(10);
  listeners.data('used');
  open.add('new');
  listeners.created('new');
  await pass(19);
  assert.deepEqual([...open], ['main', 'tunnel', 'old', 'used', 'backup', 'new']);
  await pass(1);
  assert.deepEqual([...open], ['main', 'tunnel', 'used', 'backup', 'new']);

  busy.delete('backup');
  open.add('playbook');
  listeners.created('playbook');
  await pass(10);
  assert.deepEqual([...open], ['main', 'tunnel', 'backup', 'playbook']);
  await pass(20);
  assert.deepEqual([...open], ['main', 'tunnel', 'playbook']);
});

test('a tab stays open while its user has something running or typed in it, or looks at its files', async (t) => {
  process.env.HOME = temporaryDirectory(t);
  const terminals = createTerminalService();
  terminals.setRawEventPublisher(() => {});
  t.after(() => {
    for (const { id } of terminals.getDisplayTerminals()) terminals.kill(id);
  });
  for (const id of ['backup', 'job', 'typed', 'files', 'old']) {
    const size = { cols: 80, rows: 24 };
    await terminals.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', ...size });
  }
  terminals.write('backup', 'echo be""gun; sleep 600\n');
  terminals.write('job', 'sleep 600 & echo be""gun\n');
  terminals.write('typed', 'echo half-be""gun');
  for (const [id, shown] of [
    ['backup', 'begun'],
    ['job', 'begun'],
    ['typed', 'half-be'],
  ] as const) {
    while (!terminals.getRecentOutput(id).includes(shown)) await sleep(5);
  }
  for (const id of ['files', 'old']) while (await terminals.holdsWork(id)) await sleep(5);

  t.mock.timers.enable({ apis: ['setInterval', 'Date'] });
  t.mock.method(performance, 'now', () => Date.now());
  t.mock.method(console, 'info', () => {});
  startIdleTerminalSweeper(terminals, { idleMinutes: 30 });
  const ids = () => terminals.getAllTerminals().map(({ id }) => id);
  // A busy machine may not tell of the processes at the first time.
  while (ids().includes('old')) {
    await terminals.listDirectory('files');
    t.mock.timers.setTime(Date.now() + 19 * MINUTE_MS);
    t.mock.timers.tick(MINUTE_MS);
    await terminals.holdsWork('old');
  }
  await terminals.holdsWork('typed');
  assert.deepEqual(ids(), ['backup', 'job', 'typed', 'files']);
});

test('a tab stays open while its machine is too busy to tell of its jobs', async (t) => {
  const { terminalService: terminals, tab } = await openBashTab(t);
  while (await terminals.holdsWork(tab.id)) await sleep(5);
  t.mock.method(NodePtyBackend.prototype, 'execOnSession', async () => null);
  assert.equal(await terminals.holdsWork(tab.id, false), true);
});

test('a system clock that is set forward makes no tab idle', async (t) => {
  const { terminals, open, pass } = fakeTerminals(t, ['used']);
  startIdleTerminalSweeper(terminals, { idleMinutes: 30 });
  t.mock.timers.setTime(Date.now() + 24 * 60 * MINUTE_MS);
  await pass(1);
  assert.deepEqual([...open], ['used']);
});
