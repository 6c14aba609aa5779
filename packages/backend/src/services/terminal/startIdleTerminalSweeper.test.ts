import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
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
    kill: (id: string) => open.delete(id),
    onTerminalCreated: listen('created'),
    onTerminalData: listen('data'),
    onTerminalClosed: listen('closed'),
  } as unknown as TerminalService;
  return { terminals, open, busy, listeners };
}

test('only tabs that nobody and nothing uses are closed', (t) => {
  const { terminals, open, busy, listeners } = fakeTerminals(t, ['main', 'old', 'used', 'backup']);
  t.mock.method(performance, 'now', () => Date.now());
  startIdleTerminalSweeper(terminals, { idleMinutes: 30, protectedIds: ['main'] });
  busy.add('backup');
  t.mock.timers.tick(10 * MINUTE_MS);
  listeners.data('used');
  open.add('new');
  listeners.created('new');
  t.mock.timers.tick(19 * MINUTE_MS);
  assert.deepEqual([...open], ['main', 'old', 'used', 'backup', 'new']);
  t.mock.timers.tick(MINUTE_MS);
  assert.deepEqual([...open], ['main', 'used', 'backup', 'new']);

  busy.delete('backup');
  open.add('playbook');
  listeners.created('playbook');
  t.mock.timers.tick(10 * MINUTE_MS);
  assert.deepEqual([...open], ['main', 'backup', 'playbook']);
  t.mock.timers.tick(20 * MINUTE_MS);
  assert.deepEqual([...open], ['main', 'playbook']);
});

test('a tab stays open while a command runs that its user has typed', async (t) => {
  const terminals = createTerminalService();
  terminals.setRawEventPublisher(() => {});
  t.after(() => {
    for (const { id } of terminals.getDisplayTerminals()) terminals.kill(id);
  });
  for (const id of ['backup', 'old']) {
    const size = { cols: 80, rows: 24 };
    await terminals.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', ...size });
  }
  terminals.write('backup', 'echo be""gun; sleep 600\n');
  while (!terminals.getRecentOutput('backup').includes('begun')) await sleep(5);

  t.mock.timers.enable({ apis: ['setInterval', 'Date'] });
  t.mock.method(performance, 'now', () => Date.now());
  t.mock.method(console, 'info', () => {});
  startIdleTerminalSweeper(terminals, { idleMinutes: 30 });
  t.mock.timers.tick(40 * MINUTE_MS);
  assert.deepEqual(
    terminals.getAllTerminals().map(({ id }) => id),
    ['backup'],
  );
});

test('a system clock that is set forward makes no tab idle', (t) => {
  const { terminals, open } = fakeTerminals(t, ['used']);
  startIdleTerminalSweeper(terminals, { idleMinutes: 30 });
  t.mock.timers.setTime(Date.now() + 24 * 60 * MINUTE_MS);
  t.mock.timers.tick(MINUTE_MS);
  assert.deepEqual([...open], ['used']);
});
