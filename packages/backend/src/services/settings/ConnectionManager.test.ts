/*
 * Runs ConnectionManager against a real settings service in a temporary directory. The shared
 * helper stores the starting lists, then records every announcement, so a test can check both what
 * is stored and who was told, in which order. The cases cover creating, updating and deleting,
 * including ids that no entry has.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { SavedSshConnection, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeSettingsService } from '../../adapters/node/NodeSettingsService.ts';
import { ConnectionManager } from './ConnectionManager.ts';

const ssh = (id: string): SavedSshConnection => ({
  id,
  name: id,
  host: 'h',
  port: 22,
  username: 'u',
  authMethod: 'password',
});

/**
 * Each note says who was told and whether they received the very document that the service holds.
 * The starting lists go straight to the service, past the manager, so `told` is still empty when a
 * test begins.
 */
function open(t: TestContext, connections: SettingsPatch['connections']) {
  const settings = new NodeSettingsService(temporaryDirectory(t));
  settings.setSettings({ connections });
  const told: string[] = [];
  const manager = new ConnectionManager({
    getSettings: () => settings.getSettings(),
    setSettings: (patch) => settings.setSettings(patch),
    onSettingsChanged: (document) => told.push(`agent ${document === settings.getSettings()}`),
    broadcastSettings: (document) => told.push(`clients ${document === settings.getSettings()}`),
  });
  return { settings, manager, told };
}

test('a new connection joins its list, and the agent hears of it before the clients', (t) => {
  const proxies = [{ id: 'x', name: 'x', type: 'http' as const, host: 'p', port: 1 }];
  const { settings, manager, told } = open(t, { ssh: [ssh('a')], proxies });
  // The entry goes in without an id, so the manager has to make one.
  const { id: _none, ...entry } = ssh('new');

  const created = manager.createSsh(entry);
  assert.match(created.id, /^ssh-[0-9a-z]+-[0-9a-z]+$/);
  assert.deepEqual(manager.listSsh(), [ssh('a'), created]);
  assert.equal(manager.createSerial({ id: 'own', name: 's', path: '/dev/ttyS0', baudRate: 9600 }).id, 'own');
  assert.deepEqual(settings.getSettings().connections.proxies, proxies);
  assert.deepEqual(told, ['agent true', 'clients true', 'agent true', 'clients true']);
});

test('an update changes what it names, in place', (t) => {
  const { manager, told } = open(t, { ssh: [ssh('a'), ssh('b'), ssh('c')] });
  // `host: undefined` must not wipe the stored host: only the port differs afterwards.
  assert.deepEqual(manager.updateSsh({ id: 'b', port: 2222, host: undefined }), { ...ssh('b'), port: 2222 });
  assert.deepEqual(
    manager.listSsh().map(({ id, port }) => [id, port]),
    [
      ['a', 22],
      ['b', 2222],
      ['c', 22],
    ],
  );
  // Forgets the notes of the successful update, so that the last check sees the failed ones alone.
  told.length = 0;
  const missing = { id: 'gone' };
  assert.throws(
    () => manager.updateSsh(missing),
    /^Error: No saved SSH connection with id "gone" to update\.$/,
  );
  assert.throws(() => manager.updateWinrm(missing), /^Error: No saved WinRM connection with id "gone"/);
  assert.throws(() => manager.updateSerial(missing), /^Error: No saved serial connection with id "gone"/);
  assert.deepEqual(told, []);
});

test('a deletion is told only when something was deleted', (t) => {
  // The id "a" stands there twice. One deletion removes both entries and is announced once, as one
  // note each for agent and clients.
  const { manager, told } = open(t, { ssh: [ssh('a'), ssh('b'), ssh('a')] });
  assert.equal(manager.deleteSsh('gone'), false);
  assert.deepEqual(told, []);
  assert.equal(manager.deleteSsh('a'), true);
  assert.deepEqual(manager.listSsh(), [ssh('b')]);
  assert.equal(told.length, 2);
});
