import assert from 'node:assert/strict';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SecretProtector } from '../../security/SecretProtector.ts';
import { SettingsStore } from '../../settings/SettingsStore.ts';
import { createLiveSettings } from './configurationBridges.ts';

test('the agent follows the settings that clients see, also when a full disk refuses the change', (t) => {
  let isFull = false;
  const storage = {
    read: () => undefined,
    write: () => assert.ok(!isFull, 'no space left on device'),
    setAside: () => {},
  };
  const store = new SettingsStore(storage, new SecretProtector(temporaryDirectory(t)));
  let agentSettings = store.getSettings();
  const live = createLiveSettings(store, { updateSettings: (settings) => (agentSettings = settings) });

  isFull = true;
  assert.throws(() => live.changeSettings({ commandPolicyMode: 'safe' }), /no space/);
  assert.equal(live.getSettings().commandPolicyMode, 'safe');
  assert.equal(agentSettings.commandPolicyMode, 'safe');
});
