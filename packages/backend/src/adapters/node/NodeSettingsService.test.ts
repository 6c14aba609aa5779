/*
 * Exercises the settings service on real files: secrets on the disk, damaged or foreign documents,
 * backups, and edits made by hand while the service runs. A restart is played by building another
 * NodeSettingsService on the same directory, which has only the files to go by. Backups are made
 * over a settings service and share its document, so several tests check the service, the settings
 * file and the backup folder together.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { test } from 'node:test';
import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { AutomationManager } from '../../services/automation/AutomationManager.ts';
import { ConnectionManager } from '../../services/settings/ConnectionManager.ts';
import { NodeSettingsService } from './NodeSettingsService.ts';
import { createNodeSettingsBackups } from './nodeSettingsBackups.ts';

const endpoint = { host: 'h', port: 22, username: 'ops', authMethod: 'password' } as const;

/**
 * Each secret here begins with "secret-", so one pattern finds any that leaks. They sit at
 * different depths, down to the proxy of a jump host, while the plain user name shows that
 * ordinary values stay as they are.
 */
const withSecrets: SettingsPatch = {
  models: {
    items: [
      {
        id: 'm',
        name: 'm',
        model: 'large',
        apiKey: 'secret-model',
        baseUrl: '',
        maxTokens: 1,
        structuredOutputMode: 'auto',
        supportsStructuredOutput: false,
        supportsObjectToolChoice: false,
      },
    ],
    profiles: [{ id: 'p', name: 'p', globalModelId: 'm' }],
  },
  connections: {
    ssh: [
      {
        ...endpoint,
        id: 's',
        name: 's',
        password: 'secret-ssh',
        jumpHost: {
          ...endpoint,
          privateKey: 'secret-key',
          passphrase: 'secret-phrase',
          proxy: { type: 'socks5', host: 'p', port: 1, password: 'secret-hop-proxy' },
        },
      },
    ],
    proxies: [{ id: 'x', name: 'x', type: 'http', host: 'p', port: 1, password: 'secret-proxy' }],
  },
  nats: { auth: { token: 'secret-token', username: 'plain' } },
  trelk: { ingestToken: 'secret-ingest' },
};

/**
 * The blocks that can hold a secret. The apiKey at the top is not part of the patch above; it
 * follows from the model that is in use.
 */
function secretsOf({ apiKey, models, connections, nats, trelk }: BackendSettings) {
  return { apiKey, models, connections, auth: nats.auth, trelk };
}

/**
 * The search is recursive, so an entry's name alone does not tell its folder; parentPath does.
 */
function filesBelow(directory: string): string[] {
  return readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}

/**
 * Silences the warnings a test provokes and returns the mock, so that a test can look at them. The
 * mock ends with the test.
 */
function quiet(t: TestContext) {
  return t.mock.method(console, 'warn', () => {});
}

test('no file and no export shows a secret, and a new process reads them all', (t) => {
  const directory = temporaryDirectory(t);
  const settings = new NodeSettingsService(directory);
  const backups = createNodeSettingsBackups(settings, () => {});
  settings.setSettings(withSecrets);
  const written = readFileSync(settings.getSettingsPath(), 'utf8');
  // An empty patch changes nothing, so the file must come out the same to the last character.
  settings.setSettings({});
  assert.equal(
    readFileSync(settings.getSettingsPath(), 'utf8'),
    written,
    'an unchanged secret keeps its text',
  );
  assert.deepEqual(backups.import(JSON.stringify(withSecrets)), { ok: true });

  // This comes after the import, so whatever that has written is searched too. Latin-1 gives every
  // byte a character, which lets files that are not text be searched in the same way.
  for (const path of filesBelow(directory))
    assert.doesNotMatch(readFileSync(path, 'latin1'), /secret-/, path);
  assert.doesNotMatch(backups.export(), /secret-/);
  // A new service has nothing in memory, so equal secrets prove that the files hold all it takes
  // to read them.
  const reopened = new NodeSettingsService(directory).getSettings();
  assert.deepEqual(secretsOf(reopened), secretsOf(settings.getSettings()));
  assert.equal(reopened.apiKey, 'secret-model');
  assert.equal(reopened.connections.ssh[0]?.jumpHost?.proxy?.password, 'secret-hop-proxy');
});

test('secrets without their key read as empty and come back with it', (t) => {
  quiet(t);
  const directory = temporaryDirectory(t);
  const before = new NodeSettingsService(directory);
  before.setSettings(withSecrets);
  const key = join(directory, 'credentials.key');
  // The key is only moved away, since the second half of the test needs the same one back.
  renameSync(key, `${key}.away`);

  const without = new NodeSettingsService(directory);
  const { connections, nats, models } = without.getSettings();
  assert.deepEqual([models.items[0]?.apiKey, connections.ssh[0]?.password], ['', '']);
  // The token is missing here instead of empty: the strict comparison would not accept a key
  // without a value.
  assert.deepEqual(nats.auth, { username: 'plain' });
  // A page sends whole lists back, with the secrets as empty as it got them.
  without.setSettings({ connections: { ssh: [{ ...connections.ssh[0]!, port: 2222 }] }, debugMode: true });

  renameSync(`${key}.away`, key);
  const after = new NodeSettingsService(directory).getSettings();
  assert.equal(after.connections.ssh[0]?.port, 2222);
  // The list sent back carried the jump host's secrets as empty, yet the stored ones come back
  // whole. Taking those blanks at their word would have erased them.
  assert.deepEqual(after.connections.ssh[0]?.jumpHost, before.getSettings().connections.ssh[0]?.jumpHost);
  assert.deepEqual(secretsOf(after).auth, { token: 'secret-token', username: 'plain' });
  assert.equal(after.apiKey, 'secret-model');
});

test('the environment seeds a first model, which the document then owns', (t) => {
  const directory = temporaryDirectory(t);
  const names = ['KORBACKEND_MODEL', 'KORBACKEND_API_KEY', 'KORBACKEND_BASE_URL'];
  const former = names.map((name) => [name, process.env[name]] as const);
  // Other tests in this process share the environment, so the former values return even when an
  // assertion fails.
  t.after(() => {
    for (const [name, value] of former) {
      // Assigning undefined would store the text "undefined", so a variable that was not set has
      // to be deleted.
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  });
  // Without a model name no model is made, whatever the other two variables hold.
  delete process.env.KORBACKEND_MODEL;
  assert.deepEqual(new NodeSettingsService(directory).getSettings().models.items, []);
  Object.assign(process.env, {
    KORBACKEND_MODEL: ' first ',
    KORBACKEND_API_KEY: 'k',
    KORBACKEND_BASE_URL: 'u',
  });
  // Whoever starts without a model names it at the next start.
  const { model, apiKey, baseUrl, models } = new NodeSettingsService(directory).getSettings();
  // The blanks around the name are gone, and the seeded model has a profile that is already the
  // active one.
  assert.deepEqual([model, apiKey, baseUrl, models.activeProfileId], ['first', 'k', 'u', 'default-profile']);

  process.env.KORBACKEND_MODEL = 'second';
  // The document has a model by now, so the variable no longer counts.
  assert.equal(new NodeSettingsService(directory).getSettings().model, 'first');
});

test('a settings file cut in half is kept aside before the defaults take its place', (t) => {
  const warn = quiet(t);
  const directory = temporaryDirectory(t);
  const settings = new NodeSettingsService(directory);
  settings.setSettings({ recursionLimit: 7, commandPolicyMode: 'standard' });
  const path = settings.getSettingsPath();
  // The file must be longer than 500 bytes for this to cut it; a shorter one would be filled up
  // with zero bytes.
  truncateSync(path, 500);
  const half = readFileSync(path, 'utf8');

  for (const start of [1, 2]) {
    const { recursionLimit, commandPolicyMode } = new NodeSettingsService(directory).getSettings();
    // Neither value is the stored one. The mode is "safe" here, whereas a fresh directory starts
    // with "smart", as the test on edits by hand shows. The second start reads what the first has
    // put in place and must come to the same.
    assert.deepEqual([recursionLimit, commandPolicyMode], [200, 'safe'], `start ${start}`);
  }
  assert.match(
    String(warn.mock.calls[0]?.arguments[0]),
    /Failed to parse settings\.json, fallback to defaults:/,
  );
  const aside = readdirSync(directory).find((name) => name.startsWith('settings.json.corrupt-'));
  // The copy holds exactly the half that was left, so nothing more is lost by falling back.
  assert.equal(readFileSync(join(directory, aside!), 'utf8'), half);
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).recursionLimit, 200);
});

test('a start keeps the file whose blocks this version cannot use, whoever has written them, and only once', (t) => {
  const warn = quiet(t);
  const directory = temporaryDirectory(t);
  const settings = new NodeSettingsService(directory);
  settings.setSettings(withSecrets);
  const path = settings.getSettingsPath();
  const stored = JSON.parse(readFileSync(path, 'utf8'));
  const [ssh] = stored.connections.ssh;
  // The text is valid JSON, but two of its blocks do not fit: the list of SSH connections has
  // become a single object, and "fleet" is a block the settings do not know.
  const text = JSON.stringify({
    ...stored,
    schemaVersion: 6,
    fleet: { hosts: 3 },
    connections: { ...stored.connections, ssh },
  });
  writeFileSync(path, text);

  for (const start of [1, 2]) {
    assert.deepEqual(new NodeSettingsService(directory).getSettings().connections.ssh, []);
    const kept = readdirSync(directory).filter((name) => name.startsWith('settings.json.corrupt-'));
    // The second start must not set aside another copy, or each restart would add one.
    assert.equal(kept.length, 1, `start ${start}`);
    assert.equal(readFileSync(join(directory, kept[0]!), 'utf8'), text);
  }
  const said = warn.mock.calls.map(({ arguments: words }) => words.join(' ')).join('\n');
  assert.match(said, /cannot use all of the settings \(connections\.ssh, fleet\)/);
  // The warning that speaks of defaults belongs to a file that cannot be parsed; here only single
  // blocks are unusable.
  assert.doesNotMatch(said, /defaults/);
});

test('every change leaves the text before it, even several within one second', (t) => {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  const backups = createNodeSettingsBackups(settings, () => {});
  for (let limit = 1; limit <= 30; limit++) settings.setSettings({ recursionLimit: limit });

  const kept = backups.list();
  assert.equal(kept.length, 20);
  const folder = join(settings.getSettingsPath(), '..', 'backups');
  const limits = kept.map(({ name }) => JSON.parse(readFileSync(join(folder, name), 'utf8')).recursionLimit);
  // Thirty changes, of which the last twenty leave a backup that is still kept. The newest holds
  // the text before the change to 30, so 29, and the oldest 29 - 19 = 10. The order must hold
  // although the changes follow each other within moments.
  assert.deepEqual(
    limits,
    Array.from({ length: 20 }, (_, index) => 29 - index),
  );
});

test('a restored document is the one that later changes build on', (t) => {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  let handedOn: BackendSettings | undefined;
  const backups = createNodeSettingsBackups(settings, (document) => {
    handedOn = document;
  });
  settings.setSettings({ recursionLimit: 7 });
  // These twenty changes leave the texts with 7 to 26 behind, which fills the twenty places, so
  // the oldest backup is the one with 7.
  for (let limit = 8; limit <= 27; limit++) settings.setSettings({ recursionLimit: limit });
  const oldest = backups.list().at(-1);
  assert.ok(oldest);

  assert.deepEqual(backups.restore(oldest.name), { ok: true });
  assert.equal(settings.getSettings().recursionLimit, 7);
  // The comparison is by identity: the callback gets the very object that the service now answers
  // with.
  assert.equal(handedOn, settings.getSettings());
  settings.setSettings({ debugMode: true });
  const stored = JSON.parse(readFileSync(settings.getSettingsPath(), 'utf8'));
  // Had the service kept building on its former document, the limit would be 27 again after this
  // change.
  assert.deepEqual([stored.recursionLimit, stored.debugMode], [7, true]);
});

test('what is no settings document is refused before anything is written', (t) => {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  const backups = createNodeSettingsBackups(settings, () => {});
  const folder = join(settings.getSettingsPath(), '..', 'backups');
  settings.setSettings({ recursionLimit: 7 });
  // Valid JSON in the right folder, but an array, so a restore by this name gets as far as the
  // content check.
  writeFileSync(join(folder, 'by-hand.txt'), '[1]');
  // Counted after the preparations, so that any file a refused attempt leaves behind shows as a
  // difference.
  const files = filesBelow(join(folder, '..')).length;

  // Each attempt goes with the reason it must give. The last one names a file that does exist, but
  // outside the backup folder, and is answered as if there were no such backup.
  const refusals: [() => unknown, RegExp][] = [
    [() => backups.import('  '), /^empty settings content$/],
    [() => backups.import(undefined), /^empty settings content$/],
    [() => backups.import('[]'), /^settings content must be a JSON object$/],
    [() => backups.import('{"a":'), /^invalid JSON: ./],
    [() => backups.restore('by-hand.txt'), /^settings content must be a JSON object$/],
    [() => backups.restore('../settings.json'), /^no backup named "\.\.\/settings\.json"$/],
  ];
  for (const [attempt, reason] of refusals) {
    const { ok, error } = attempt() as { ok: boolean; error: string };
    assert.equal(ok, false);
    assert.match(error, reason);
  }
  assert.equal(filesBelow(join(folder, '..')).length, files);
  // The document in memory has to be untouched as well, not only the files.
  assert.equal(settings.getSettings().recursionLimit, 7);
});

test('what is written into the file by hand counts, and is never written over unread', (t) => {
  const warn = quiet(t);
  t.mock.method(console, 'log', () => {});
  // Only intervals are mocked, so the service looks at its file when the test moves the clock, and
  // the test need not wait.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const directory = temporaryDirectory(t);
  const settings = new NodeSettingsService(directory);
  const heard: number[] = [];
  // What followFile returns is called after the test and ends the following.
  t.after(settings.followFile(({ recursionLimit }) => heard.push(recursionLimit)));
  const path = settings.getSettingsPath();
  // Merges the change into the file as it stands, the way somebody with an editor would, without
  // the service being told.
  const edit = (change: object) =>
    writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), ...change }));
  const inForce = () => {
    const { recursionLimit, commandPolicyMode, debugMode } = settings.getSettings();
    return [recursionLimit, commandPolicyMode, debugMode];
  };

  edit({ recursionLimit: 7 });
  t.mock.timers.tick(10_000);
  assert.deepEqual([heard, inForce()], [[7], [7, 'smart', false]]);

  edit({ commandPolicyMode: 'safe' });
  // The clock has not moved since the edit, so the service must read the file itself before it
  // writes, or "safe" would be lost.
  settings.setSettings({ debugMode: true });
  assert.deepEqual(inForce(), [7, 'safe', true]);

  writeFileSync(path, '{"recursionLimit": 9,');
  t.mock.timers.tick(10_000);
  assert.equal(warn.mock.callCount(), 2);
  // The file cannot be parsed at this point. The change builds on the last values that were good,
  // and the unreadable text is found in a file set aside.
  settings.setSettings({ debugMode: false });
  assert.deepEqual(inForce(), [7, 'safe', false]);
  const aside = readdirSync(directory).find((name) => name.startsWith('settings.json.corrupt-'));
  assert.equal(readFileSync(join(directory, aside!), 'utf8'), '{"recursionLimit": 9,');
  // The listener has heard the first edit alone: neither the service's own changes, nor the edit
  // picked up while saving, nor the broken text was announced to it.
  assert.deepEqual(heard, [7]);
});

test('what a service changes in its block begins with what stands in the file', (t) => {
  t.mock.method(console, 'log', () => {});
  const settings = new NodeSettingsService(temporaryDirectory(t));
  // Both managers work on the same settings service, each on its own block.
  const automation = new AutomationManager(settings);
  const connections = new ConnectionManager(settings);
  const { id } = automation.createScheduledTask({ name: 'Backup', cron: '* * * * *', enabled: true });
  const host = connections.createSerial({ name: 'Switch', path: '/dev/ttyS0', baudRate: 9600 });
  const path = settings.getSettingsPath();
  // Changes the file behind the back of the service and its managers, which still hold the earlier
  // values in memory.
  const edit = (change: (document: BackendSettings) => void) => {
    const document = JSON.parse(readFileSync(path, 'utf8'));
    change(document);
    writeFileSync(path, JSON.stringify(document));
  };

  edit(({ automation: { scheduledTasks } }) => {
    scheduledTasks[0]!.enabled = false;
  });
  // Marking a run writes the task back. It has to start from the file, or the task that was
  // switched off by hand would be on again.
  automation.markScheduledTaskRun(id);
  // The partial comparison looks only at the fields named, so others, such as the generated id,
  // need no expected value.
  assert.partialDeepStrictEqual(automation.listScheduledTasks(), [{ enabled: false, lastRunOk: true }]);

  edit(({ connections }) => {
    connections.serial[0]!.name = 'Core switch';
  });
  // The update names only the path, so the name has to come from the file: "Core switch", not the
  // "Switch" it was created with.
  connections.updateSerial({ id: host.id, path: '/dev/ttyS1' });
  assert.partialDeepStrictEqual(connections.listSerial(), [{ name: 'Core switch', path: '/dev/ttyS1' }]);
});
