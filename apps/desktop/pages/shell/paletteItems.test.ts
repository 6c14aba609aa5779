/*
 * Runs the palette's real item list and the real fuzzy match over a fake store that records what
 * the items call. The first test covers searching with no settings and no tabs, the second what
 * saved connections and switches do when run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fuzzyMatch } from './fuzzyMatch.ts';
import { type PaletteStore, paletteItems } from './paletteItems.ts';
import { BroadcastStore } from './state/broadcastStore.ts';

function paletteOver(state: object) {
  const calls: unknown[][] = [];
  // Only the members that these tests reach are there; `state` comes last in the object and so
  // replaces the empty defaults.
  const store = {
    settings: null,
    terminalTabs: [],
    createSshTab: (id: string) => `ssh ${id}`,
    createWinrmTab: (id: string) => `winrm ${id}`,
    createSerialTab: (id: string) => `serial ${id}`,
    pickTerminal: (id: string | null) => void calls.push(['pickTerminal', id]),
    setSessionLoggingEnabled: (isEnabled: boolean) => calls.push(['setSessionLoggingEnabled', isEnabled]),
    ...state,
  } as Partial<PaletteStore> as PaletteStore;
  const broadcast = new BroadcastStore(async () => []);
  return {
    calls,
    // The list is built anew for each query, so labels show what the run items have changed in
    // `broadcast`.
    find: (query: string) => paletteItems(store, broadcast).filter(({ label }) => fuzzyMatch(query, label)),
  };
}

test('a query keeps the commands that hold its characters in order, unranked', () => {
  const ids = (query: string) =>
    paletteOver({})
      .find(query)
      .map(({ id }) => id);
  // Without connections and tabs, only the fixed commands are left.
  assert.equal(ids('').length, 8);
  assert.deepEqual(ids('DASH'), ['dashboard']);
  assert.deepEqual(ids('gtst'), ['goto-scripts', 'goto-tasks']);
  assert.deepEqual(ids('on'), [
    'connections',
    'dashboard',
    'settings',
    'toggle-logging',
    'broadcast-toggle',
    'putty-import',
  ]);
});

test('saved connections open by their id, and switches show and flip their state', () => {
  const { calls, find } = paletteOver({
    settings: {
      connections: {
        ssh: [{ id: '1', name: 'lab-web', host: 'web' }],
        winrm: [{ id: '2', name: 'lab-dc', host: 'dc' }],
        serial: [{ id: '3', name: 'lab-sw', path: 'COM3' }],
      },
      sessionLogging: { enabled: true },
    },
    terminalTabs: [
      { id: 'a', title: 'Local' },
      { id: 'b', title: '' },
    ],
  });
  assert.deepEqual(
    find('lab-').map(({ hint }) => hint),
    ['web', 'dc', 'COM3'],
  );
  // All items are collected before the first one runs. The broadcast switch goes on and both tabs
  // join, which gives the 2 targets expected below.
  for (const item of [...find('lab-'), ...find('logging: On'), ...find('Broadcast')]) item.run();
  assert.deepEqual(calls, [
    ['pickTerminal', 'ssh 1'],
    ['pickTerminal', 'winrm 2'],
    ['pickTerminal', 'serial 3'],
    ['setSessionLoggingEnabled', false],
  ]);
  // The tab with the empty title is listed by its id, `b`.
  assert.deepEqual(
    find('Broadcast').map(({ label }) => label),
    ['Broadcast input: On (2 targets) — turn off', '✓ Broadcast group: Local', '✓ Broadcast group: b'],
  );
});
