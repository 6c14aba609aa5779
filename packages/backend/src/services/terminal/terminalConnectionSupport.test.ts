/*
 * Checks with tables of input and expected result how a new tab's configuration is completed and
 * how a stored one is read back, where null means that the record is dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAutoTerminalConfig, normalizePersistedTerminalConfig } from './terminalConnectionSupport.ts';

test('a new tab gets an id, a title and a size that fit the open tabs', () => {
  const main = { id: 'local-main', type: 'local' };
  // The title takes the number of matching tabs plus one, while a local id starts at 2. Without
  // tabs that gives local-2 and Local (1); with local-main and local-2 the count is 2, and both
  // get 3.
  const cases = [
    { tabs: [], partial: {}, expected: ['local', 'local-2', 'Local (1)'] },
    { tabs: [main], partial: { type: ' ' }, expected: ['local', 'local-2', 'Local (2)'] },
    {
      tabs: [main, { id: 'local-2', type: 'local' }],
      partial: {},
      expected: ['local', 'local-3', 'Local (3)'],
    },
    { tabs: [main], partial: { type: 'ssh' }, expected: ['ssh', 'ssh-1', 'SSH (1)'] },
    { tabs: [], partial: { type: 'telnet' }, expected: ['telnet', 'terminal-1', 'Terminal (1)'] },
    { tabs: [main], partial: { id: ' mine ', title: ' Mine ' }, expected: ['local', 'mine', 'Mine'] },
  ];
  for (const { tabs, partial, expected } of cases) {
    const config = createAutoTerminalConfig(tabs, partial);
    assert.deepEqual([config.type, config.id, config.title], expected);
  }
  // A new tab takes whole numbers only, so 80.5 gives way to the default of 120 and is not rounded
  // down.
  const { cols, rows } = createAutoTerminalConfig([], { cols: 80.5, rows: 50 });
  assert.deepEqual([cols, rows], [120, 50]);
});

test('a stored tab keeps what its type knows and is dropped when it cannot be opened', () => {
  // A stored size is read more loosely: 80.5 is cut to 80, but the text '50' is no number and
  // becomes 24.
  const common = { id: 'a', title: 'A', cols: 80.5, rows: '50' };
  // Port 0 is not above zero, so the expected port is 22.
  const ssh = { ...common, type: 'ssh', host: 'h', port: 0, username: 'u', authMethod: 'password' };
  const size = { cols: 80, rows: 24 };
  // Local and SSH records keep only known fields, so extra and termType vanish, while a type
  // without rules of its own keeps extra. A blank shell is left out, but an empty password stays,
  // since any string is accepted there.
  const cases: [unknown, unknown][] = [
    [null, null],
    [{ ...common, type: 'local', title: ' ' }, null],
    [
      { ...common, type: 'local', cwd: '/srv', shell: ' ', extra: 1 },
      { type: 'local', id: 'a', title: 'A', ...size, cwd: '/srv' },
    ],
    [{ ...ssh, authMethod: 'agent' }, null],
    [{ ...ssh, username: undefined }, null],
    [
      { ...ssh, termType: 'vt100', readyTimeout: 5, algorithmsPreset: 'cisco', password: '' },
      {
        type: 'ssh',
        id: 'a',
        title: 'A',
        ...size,
        host: 'h',
        port: 22,
        username: 'u',
        authMethod: 'password',
        password: '',
        readyTimeout: 5,
        algorithmsPreset: 'cisco',
      },
    ],
    [
      { ...common, type: 'winrm', extra: 1 },
      { type: 'winrm', id: 'a', title: 'A', ...size, extra: 1 },
    ],
  ];
  for (const [raw, expected] of cases) assert.deepEqual(normalizePersistedTerminalConfig(raw), expected);
});
