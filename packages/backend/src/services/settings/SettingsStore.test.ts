/*
 * Tests SettingsStore over a disk in memory that can be told to refuse writes. The cases follow a
 * document from loading through changes to the listeners: what counts after a failed write, when
 * an old or unreadable text is rewritten, how secrets travel between stores, and that the held
 * document cannot be altered from outside. Opening a store already reads the disk and may write to
 * it, so a test sets up the disk first.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SecretProtector } from '../security/SecretProtector.ts';
import { SettingsStore } from './SettingsStore.ts';

/** A disk that holds one text and can be full. */
class Disk {
  /**
   * Undefined stands for a disk on which nothing has been stored yet.
   */
  text: string | undefined;
  full = false;
  writes = 0;
  aside: string | undefined;

  constructor(text?: string) {
    this.text = text;
  }

  read() {
    return this.text;
  }

  write(text: string) {
    // Comes before the assignment, so a refused write leaves the former text and the count as they
    // were.
    this.#demandSpace();
    this.text = text;
    this.writes += 1;
  }

  setAside() {
    this.#demandSpace();
    this.aside = this.text;
  }

  #demandSpace() {
    if (this.full) throw new Error('no space left on device');
  }
}

/**
 * Every call brings its own protector over a directory of its own, so two stores opened here stand
 * for two machines.
 */
function open(t: TestContext, disk: Disk) {
  return new SettingsStore(disk, new SecretProtector(temporaryDirectory(t)));
}

test('a change that the disk refuses does not count', (t) => {
  const disk = new Disk();
  const settings = open(t, disk);
  const heard: number[] = [];
  settings.onDidChange(({ recursionLimit }) => heard.push(recursionLimit));
  const { recursionLimit } = settings.getSettings();

  disk.full = true;
  // The store writes before it takes over the new document, so the error leaves the old one in
  // force and no listener is called.
  assert.throws(() => settings.setSettings({ recursionLimit: 7 }), /no space/);
  assert.throws(() => settings.replaceDocument('{"recursionLimit": 9}'), /no space/);
  assert.equal(settings.getSettings().recursionLimit, recursionLimit);
  assert.deepEqual(heard, []);

  disk.full = false;
  settings.setSettings({ debugMode: true });
  // The next change that succeeds must not carry the refused 7 or 9 to the disk.
  assert.equal(JSON.parse(disk.text!).recursionLimit, recursionLimit);
});

test('an unreadable document is replaced only once it is safe elsewhere', (t) => {
  // The closing brace is missing, so parsing fails. With the disk full, setting the text aside
  // fails too, and the constructor throws rather than overwrite the only copy.
  const disk = new Disk('{"recursionLimit": 7');
  disk.full = true;
  assert.throws(() => open(t, disk), /no space/);
  assert.equal(disk.text, '{"recursionLimit": 7');

  disk.full = false;
  assert.equal(open(t, disk).getSettings().recursionLimit, 200);
  assert.equal(disk.aside, '{"recursionLimit": 7');
});

test('a document in its current form is not written again at the next start', (t) => {
  // The first start brings version 3 to version 5 and writes once. The second finds exactly the
  // text it would write itself, so the count stays at 1.
  const disk = new Disk('\uFEFF{"schemaVersion": 3, "recursionLimit": 7}');
  assert.equal(open(t, disk).getSettings().recursionLimit, 7);
  assert.equal(open(t, disk).getSettings().recursionLimit, 7);
  assert.deepEqual([disk.writes, JSON.parse(disk.text!).schemaVersion], [1, 5]);
});

test('a saved price table holds exactly the models that it names', (t) => {
  const settings = open(t, new Disk());
  const price = { promptPer1M: 1, completionPer1M: 2 };
  const budgets = [{ id: 'b', period: 'daily' as const, capUsd: 5 }];
  settings.setSettings({ cost: { modelPrices: { removed: price, kept: price }, budgets } });
  // The table is replaced as a whole, so `removed` disappears, while the budgets stay because this
  // patch does not name them.
  settings.setSettings({ cost: { modelPrices: { kept: price } } });
  // An unrelated change afterwards must not bring the removed price back.
  settings.setSettings({ debugMode: true });
  assert.deepEqual(settings.getSettings().cost, { modelPrices: { kept: price }, budgets });
});

test('a secret in its stored form is read, and one that another machine has stored is none', (t) => {
  t.mock.method(console, 'warn', () => {});
  const disks = [new Disk(), new Disk()] as const;
  const [here, there] = disks.map((disk) => open(t, disk));
  const params = [{ name: 'key', secret: true, defaultValue: 'hunter22' }];
  here!.setSettings({ automation: { playbooks: [{ id: 'p', name: 'p', steps: [], params }] } });
  const { automation } = JSON.parse(disks[0].text!);
  const valueIn = (settings: SettingsStore | undefined) => {
    // `automation` comes from the first disk's text, so its secret is in the stored form. The
    // store that protected it gets the value back; the other cannot.
    settings!.setSettings({ automation });
    return settings!.getSettings().automation?.playbooks?.[0]?.params?.[0]?.defaultValue;
  };
  assert.deepEqual([valueIn(here), valueIn(there)], ['hunter22', '']);
});

test('nobody changes the held document in place', (t) => {
  const settings = open(t, new Disk());
  const connection: SavedSshConnection = {
    id: 's',
    name: 's',
    host: 'h',
    port: 22,
    username: 'u',
    authMethod: 'password',
  };
  const connections = [connection];
  settings.setSettings({ connections: { ssh: connections } });
  // Altering the caller's own objects afterwards must not reach the store, which holds a frozen
  // copy.
  connection.host = 'changed afterwards';
  connections.pop();
  assert.equal(settings.getSettings().connections.ssh[0]?.host, 'h');
  assert.throws(() => settings.getSettings().connections.ssh.pop(), TypeError);
});

test('listeners hear each change in order, whatever another one does', (t) => {
  const settings = open(t, new Disk());
  const calls: string[] = [];
  const first = () => {
    calls.push('first');
    throw new Error('of no concern to others');
  };
  const remove = settings.onDidChange(first);
  // The same function is added twice, yet it is called once per change and a single removal ends
  // it.
  settings.onDidChange(first);
  settings.onDidChange(({ debugMode }) => calls.push(`second ${debugMode}`));
  // Added last but called first: it runs before the write, when `getSettings` still answers the
  // former document.
  settings.onWillChange(() => calls.push(`before ${settings.getSettings().debugMode}`));

  settings.setSettings({ debugMode: true });
  // `splice(0)` also empties the array, so the later check sees the second change alone.
  assert.deepEqual(calls.splice(0), ['before false', 'first', 'second true']);
  remove();
  // Removing a second time does no harm.
  remove();
  settings.setSettings({ debugMode: false });
  assert.deepEqual(calls, ['before true', 'second false']);
});
