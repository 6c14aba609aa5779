/*
 * Checks that a settings change reaches the agent only after the store has written it. The storage
 * is a stub whose writes can be made to fail, and the agent is a stub that keeps the last settings
 * it was given. Both start from the same document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SecretProtector } from '../../security/SecretProtector.ts';
import { SettingsStore } from '../../settings/SettingsStore.ts';
import { createLiveSettings } from './configurationBridges.ts';

test('the agent follows the settings that clients see, and no change that a full disk refuses', (t) => {
  let isFull = false;
  const storage = {
    read: () => undefined,
    // Throws once isFull is set, with the message that assert.throws matches below.
    write: () => assert.ok(!isFull, 'no space left on device'),
    setAside: () => {},
  };
  const store = new SettingsStore(storage, new SecretProtector(temporaryDirectory(t)));
  let agentSettings = store.getSettings();
  const live = createLiveSettings(store, { updateSettings: (settings) => (agentSettings = settings) });

  live.changeSettings({ commandPolicyMode: 'safe' });
  isFull = true;
  assert.throws(() => live.changeSettings({ commandPolicyMode: 'smart' }), /no space/);
  assert.equal(live.getSettings().commandPolicyMode, 'safe');
  assert.equal(agentSettings.commandPolicyMode, 'safe');
});
