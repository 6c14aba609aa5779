import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ModelItem, SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { standInPage } from '../../../tests/drivers/standInWindow.ts';
import { toastStore } from '../../shell/state/toastStore.ts';

/**
 * `fields` is spread last, so it overrides the defaults; the id doubles as name and host, which
 * keeps expected entries short.
 */
function ssh(id: string, fields: Partial<SavedSshConnection> = {}): SavedSshConnection {
  return { id, name: id, host: id, port: 22, username: 'ada', authMethod: 'password', ...fields };
}

async function openWindow(t: TestContext) {
  const page = standInPage(t);
  return { ...page, store: await page.started() };
}

test('a change shows at once, outlives a push, and only the write that fails goes back', async (t) => {
  const { host, store } = await openWindow(t);
  const writes = host.defer('settings:set');
  const before = store.settings!.commandPolicyMode;
  const failing = store.setCommandPolicyMode('smart');
  const passing = store.setDebugMode(true);
  // The pushed document still has the old mode and debug flag, since neither write has been
  // answered; both edits are laid over it again.
  host.push('settings:updated', { ...host.settings, recursionLimit: 333 });
  const shown = () => [
    store.settings?.commandPolicyMode,
    store.settings?.debugMode,
    store.settings?.recursionLimit,
  ];
  assert.deepEqual(shown(), ['smart', true, 333]);

  await host.settled();
  writes[0]!.reject(new Error('disk full'));
  await assert.rejects(failing, { message: 'disk full' });
  // The second write waits for its turn until the first has failed, so `writes[1]` is not there
  // before this wait.
  await host.settled();
  writes[1]!.resolve();
  await passing;
  assert.deepEqual(shown(), [before, true, 333]);
  assert.deepEqual(
    toastStore.items.map(({ title, message }) => [title, message]),
    [['Save failed', 'disk full']],
  );
});

test('colours and language go back with their setting, and nobody has to catch the failure', async (t) => {
  const { host, store, colors } = await openWindow(t);
  const look = () => [colors.get('--color-bg'), store.terminalWidgetTheme.foreground, store.i18n.locale];
  const before = look();
  host.refuse('ui-settings:set', 'read-only');
  // Neither promise is awaited or caught: an unhandled rejection would make node:test fail, so the
  // store itself has to handle it.
  store.setThemeId('tovrel-light');
  store.setLanguage('zh-CN');
  // All three values must have moved, or the comparison after the refusal would pass without
  // anything having been rolled back.
  assert.ok(look().every((value, index) => value !== before[index]));
  await host.settled();
  assert.deepEqual(look(), before);
});

test('a theme id that names no theme is replaced by the one that is shown', async (t) => {
  const { host, store } = await openWindow(t);
  // With no custom themes the saved id matches nothing. The assertion reads the host's document,
  // so the replacement must be written and not merely shown.
  host.handlers['themes:reloadCustom'] = () => [];
  await store.setThemeId('Korvash-Light-2');
  await store.reloadCustomThemes();
  assert.equal(host.uiSettings.themeId, 'tovrel-light');
});

test('saving an entry changes only what its form changed', async (t) => {
  const { host, store } = await openWindow(t);
  const opened = ssh('db', { notes: 'old', password: 'one' });
  await store.saveSshConnection(opened);
  host.store({ connections: { ssh: [ssh('agents'), { ...opened, password: 'rotated' }] } });

  // A field is cleared by its absence: `withSavedEntry` walks the keys of both versions and
  // deletes `notes`, which only `opened` has. The password is 'one' in both, so it counts as
  // unchanged and the host's 'rotated' survives.
  const { notes: _cleared, ...form } = { ...opened, port: 2222 };
  const saves = [
    store.saveSshConnection(form, opened),
    store.saveSshConnection(ssh('new')),
    store.deleteSshConnection('none'),
  ];
  // Nothing has been sent yet, so the window shows its own edits on its older copy, without
  // 'agents' or the rotated password.
  assert.deepEqual(store.settings?.connections.ssh, [form, ssh('new')]);
  await Promise.all(saves);
  const expected = [ssh('agents'), { ...form, password: 'rotated' }, ssh('new')];
  assert.deepEqual([host.settings.connections.ssh, store.settings?.connections.ssh], [expected, expected]);
  // The last write deletes an id that matches nothing, yet it carries the whole list, built on
  // what the two saves before it stored.
  assert.deepEqual(host.requests('settings:set').at(-1)?.[0], { connections: { ssh: expected } });
});

test('the catalogue keeps run stamps, and a deleted group frees its own sub-groups', async (t) => {
  const { host, store } = await openWindow(t);
  const task = { id: 't', name: 'backup', cron: '0 2 * * *', enabled: true, command: 'tar' };
  await store.saveScheduledTask(task);
  host.store({ automation: { scheduledTasks: [{ ...task, lastRunAt: 'last night' }] } });
  // The form knows nothing of `lastRunAt`, so the stamp stays, while a `command` that is undefined
  // is removed from the entry.
  await store.saveScheduledTask({ ...task, name: 'nightly', command: undefined });
  assert.deepEqual(host.settings.automation.scheduledTasks, [
    { id: 't', name: 'nightly', cron: task.cron, enabled: true, lastRunAt: 'last night' },
  ]);

  for (const [id, parentId] of [
    ['a', null],
    ['b', 'a'],
    ['c', 'b'],
  ] as const)
    await store.saveGroup({ id, name: id, parentId });
  // Only the direct child moves up: b gets null as its parent, and c stays under b.
  await store.deleteGroup('a');
  assert.deepEqual(
    host.settings.automation.groups.map(({ parentId }) => parentId),
    [null, 'b'],
  );
});

test('a PuTTY import takes new names under free ids, and no passwords', async (t) => {
  const { host, store } = await openWindow(t);
  // 'taken' is skipped because of its name. The other two names both come down to the id
  // putty-a_b, which this entry holds, so they get -2 and -3.
  host.store({ connections: { ssh: [ssh('putty-a_b', { name: 'taken' })] } });
  const text = ['taken', 'a%20b', 'a.b']
    .map(
      (name) => `[H\\Software\\SimonTatham\\PuTTY\\Sessions\\${name}]\n"HostName"="h"\n"Password"="secret"\n`,
    )
    .join('');
  // The awaits run from left to right, so the second import finds every name saved and answers 0.
  assert.deepEqual([await store.importPuttySessions(text), await store.importPuttySessions(text)], [2, 0]);
  // `password ?? id` would put an imported password in the place of the id and fail the
  // comparison.
  assert.deepEqual(
    host.settings.connections.ssh.map(({ id, password }) => password ?? id),
    ['putty-a_b', 'putty-a_b-2', 'putty-a_b-3'],
  );
});

test('a model is saved after its probe, beside those that came meanwhile', async (t) => {
  const { host, store } = await openWindow(t);
  const model = (id: string): ModelItem => ({
    id,
    name: id,
    model: id,
    apiKey: 'key',
    baseUrl: 'http://models.test',
    maxTokens: 1000,
    structuredOutputMode: 'auto',
    supportsStructuredOutput: true,
    supportsObjectToolChoice: true,
  });
  const probes = host.defer('models:probe');
  const saving = store.saveModel(model('mine'));
  // This lands while the probe is still held back, so a save built on the list from before the
  // probe would lose 'theirs'.
  host.store({ models: { items: [model('theirs')] } });
  // A failed probe does not stop the save: its message is kept in the profile, and structured
  // output goes from true to false.
  probes[0]!.reject(new Error('unreachable'));
  await saving;
  const [theirs, mine] = host.settings.models.items;
  assert.deepEqual(
    [theirs?.id, mine?.supportsStructuredOutput, mine?.profile?.error],
    ['theirs', false, 'unreachable'],
  );
});

test('the first remaining profile takes over from a deleted one', async (t) => {
  const { host, store } = await openWindow(t);
  for (const id of ['a', 'b', 'c']) await store.saveProfile({ id, name: id, globalModelId: 'm' });
  assert.equal(store.settings?.models.activeProfileId, host.settings.models.activeProfileId);
  // The two choices differ, so deleting b moves only the draft to a, and deleting c then moves
  // only the active profile.
  await Promise.all([store.setActiveProfile('c'), store.setCommandDraftProfileId('b')]);
  const chosen = () => [host.settings.models.activeProfileId, host.uiSettings.commandDraft.profileId];
  await store.deleteProfile('b');
  assert.deepEqual(chosen(), ['c', 'a']);
  await store.deleteProfile('c');
  assert.deepEqual(chosen(), ['a', 'a']);
});

test('the gateway takes only ports and ranges that make sense, and keeps the old value when refused', async (t) => {
  const { host, store } = await openWindow(t);
  host.handlers['settings:setWsGatewayConfig'] = (ws) => ws;
  // The first three are refused without a request, and 8080.7 is stored as 8080. With the custom
  // ranges that makes the two requests counted below.
  for (const port of [0, 65536, Number.NaN, 8080.7]) await store.setWsGatewayPort(port);
  assert.equal(await store.setWsGatewayCustomCidrs('10.0.0.0/8, ,\n192.168.0.0/16'), true);
  assert.equal(await store.setWsGatewayCidrs(' , '), false);
  assert.equal(host.requests('settings:setWsGatewayConfig').length, 2);
  host.refuse('settings:setWsGatewayConfig', 'port in use');
  await store.setWsGatewayAccess('internet');
  assert.deepEqual(store.settings?.gateway.ws, {
    access: 'custom',
    port: 8080,
    allowedCidrs: ['10.0.0.0/8', '192.168.0.0/16'],
  });
});

test('a cleared field of a block is cleared on the host too, and a token is never kept', async (t) => {
  const { host, store } = await openWindow(t);
  await store.savePellamarSettings({ serverUrl: 'http://p.test', authSecretRef: 'old', enabled: true });
  // Patches are merged into a block member by member, so a patch that merely left `authSecretRef`
  // out would keep 'old'.
  await store.savePellamarSettings({ serverUrl: 'http://p.test', enabled: true });
  assert.equal(host.settings.pellamar.authSecretRef, undefined);

  host.handlers['access-tokens:create'] = (name) => ({ id: 'id', name, createdAt: 1, token: 'secret' });
  // The caller gets the token from this one answer; the store's list holds the entry without it.
  assert.equal((await store.createAccessToken('ci')).token, 'secret');
  assert.deepEqual(store.accessTokens, [{ id: 'id', name: 'ci', createdAt: 1 }]);
});
