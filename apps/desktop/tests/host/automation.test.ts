/*
 * Has the model start a scheduled task through a tool call, then stops the desktop while the
 * playbook is still running and reads the stored outcome from the settings file.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { BACKEND_SETTINGS_FILE } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { step } from '@tovrel/testing/playbookSteps.ts';

test('"Run now" runs a task on the desktop, and quitting ends its playbook as failed', async (t) => {
  const desktop = await startDesktop(t, {
    settings: {
      commandPolicyMode: 'smart',
      automation: {
        playbooks: [{ id: 'p', name: 'p', lastRunOk: true, steps: [step('touch reached; sleep 600')] }],
        scheduledTasks: [{ id: 't', name: 't', cron: '0 2 * * *', enabled: true, playbookId: 'p' }],
      },
    },
  });
  desktop.model
    .expect([{ call: 'manage_scheduled_task', args: { action: 'runNow', id: 't' } }])
    .expect('Done.');
  const client = await desktop.connect();
  void client.request('agent:startTask', { sessionId: 'chat', userInput: 'Run it now' });
  await waitFor('the step', () => existsSync(join(desktop.home.path, 'reached')));
  assert.equal(await desktop.stop(), 0);
  assert.match(desktop.home.read(BACKEND_SETTINGS_FILE), /"lastRunOk": ?false/);
});
