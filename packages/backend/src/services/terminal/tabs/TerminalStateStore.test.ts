import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { test } from 'node:test';
import type {
  SshConnectionConfig,
  WinrmConnectionConfig,
} from '@tovrel/shared/terminals/connectionConfigs.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { TerminalStateStore } from './TerminalStateStore.ts';

function stateFile(t: TestContext): string {
  return join(temporaryDirectory(t), 'data', 'terminal-tabs-state.json');
}

const size = { cols: 80, rows: 24 };

const ssh: SshConnectionConfig = {
  type: 'ssh',
  id: 'ssh-1',
  title: 'db',
  ...size,
  host: 'db.example',
  port: 22,
  username: 'ops',
  authMethod: 'password',
  password: 'secret-target',
  jumpHost: {
    host: 'jump.example',
    port: 22,
    username: 'ops',
    authMethod: 'privateKey',
    privateKey: 'secret-key',
    passphrase: 'secret-phrase',
    proxy: { type: 'socks5', host: 'proxy.example', port: 1080, password: 'secret-proxy' },
  },
};

const winrm: WinrmConnectionConfig = {
  type: 'winrm',
  id: 'winrm-1',
  title: 'dc',
  ...size,
  host: 'dc.example',
  port: 5985,
  username: 'admin',
  password: 'secret-winrm',
};

const tabs = [ssh, winrm].map((config) => ({ id: config.id, config }));

test('tabs come back with their credentials, which no file holds in clear', async (t) => {
  const path = stateFile(t);
  await new TerminalStateStore(path).save(tabs);

  const directory = join(path, '..');
  for (const name of readdirSync(directory)) {
    assert.doesNotMatch(readFileSync(join(directory, name), 'latin1'), /secret-/, name);
  }
  assert.deepEqual(new TerminalStateStore(path).load(), tabs);
});

test('credentials that cannot be read outlive every save, and a new value replaces them', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const path = stateFile(t);
  await new TerminalStateStore(path).save(tabs);
  const keyFile = join(path, '..', 'credentials.key');
  const key = readFileSync(keyFile);
  rmSync(keyFile);

  const store = new TerminalStateStore(path);
  const [db, dc] = store.load();
  assert.ok(db && dc);
  assert.equal('password' in dc.config && dc.config.password, '');
  const retyped = { id: dc.id, config: { ...winrm, password: 'typed anew' } };
  await store.save([db, retyped]);
  assert.deepEqual(new TerminalStateStore(path).load()[1], retyped);

  writeFileSync(keyFile, key);
  assert.deepEqual(new TerminalStateStore(path).load()[0], tabs[0]);
});

test('stored records are read leniently and written strictly', async (t) => {
  const path = stateFile(t);
  mkdirSync(join(path, '..'));
  const local = { type: 'local', ...size, title: 'Local' };
  const terminals = [
    { id: 'a', config: { ...local, id: 'a' } },
    { id: 'a', config: { ...local, id: 'a', title: 'again' } },
    { id: ' b ', config: { ...local, id: 'other' } },
    { config: { ...local, id: 'c' } },
    { id: 'untitled', config: { ...local, id: 'untitled', title: '' } },
    'no record',
  ];
  writeFileSync(path, JSON.stringify({ schemaVersion: 7, terminals }));

  const store = new TerminalStateStore(path);
  const loaded = store.load();
  assert.deepEqual(
    loaded.map(({ id, config }) => [id, config.id, config.title]),
    [
      ['a', 'a', 'Local'],
      ['b', 'b', 'Local'],
      ['c', 'c', 'Local'],
    ],
  );
  await store.save(loaded);
  const written = JSON.parse(readFileSync(path, 'utf8'));
  assert.deepEqual(Object.keys(written), ['schemaVersion', 'updatedAt', 'terminals']);
  assert.equal(written.schemaVersion, 1);
});

test('a file that cannot be read is kept beside the next one', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const path = stateFile(t);
  mkdirSync(join(path, '..'));
  writeFileSync(path, '{"terminals": [{"id": "a"');

  const store = new TerminalStateStore(path);
  assert.deepEqual(store.load(), []);
  assert.match(readFileSync(path, 'utf8'), /"id": "a"$/);
  await store.save(tabs);
  assert.equal(store.load().length, 2);
  const aside = readdirSync(join(path, '..')).find((name) => name.includes('.corrupt-'));
  assert.match(readFileSync(join(path, '..', aside!), 'utf8'), /"id": "a"$/);
});

test('a save that fails leaves no trace and throws nothing', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const path = stateFile(t);
  // A directory in the file's place makes the rename fail.
  mkdirSync(join(path, 'occupied'), { recursive: true });
  await new TerminalStateStore(path).save([
    { id: 'a', config: { type: 'local', id: 'a', title: 'A', ...size } },
  ]);
  assert.deepEqual(readdirSync(join(path, '..')), ['terminal-tabs-state.json']);
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /Failed to persist terminal state file:/);
});
