/*
 * Runs the export, comparison and drift report of the service on a live estate made of one proxy
 * and one playbook, each holding the same secret text. The sources are plain objects read anew at
 * every call, so changing the playbook between two calls is enough to cause drift.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAutomationBlock } from '@tovrel/shared/automation/readAutomationBlock.ts';
import { DEFAULT_BACKEND_SETTINGS } from '../settings/defaultSettings.ts';
import { GitOpsService } from './GitOpsService.ts';
import { readLiveEstate } from './readLiveEstate.ts';

test('a manifest carries no secret, and shows what has drifted', async () => {
  const playbook = { id: 'p', name: 'p', params: [{ name: 'k', secret: true, defaultValue: 'hunter2' }] };
  const proxy = { id: 'x', name: 'x', type: 'http', host: 'h', port: 1, password: 'hunter2' } as const;
  const sources = {
    // The null playbook and the scripts that are no list must not spoil the rest.
    getSettings: () => ({ connections: { ...DEFAULT_BACKEND_SETTINGS.connections, proxies: [proxy] } }),
    automationManager: { block: () => readAutomationBlock({ playbooks: [null, playbook], scripts: 'junk' }) },
  };
  const gitops = new GitOpsService({ readLive: () => readLiveEstate(sources) });
  const exported = JSON.stringify(await gitops.exportLive());
  assert.doesNotMatch(exported, /hunter2/);
  assert.equal(await gitops.inSync(JSON.parse(exported)), true);
  // The id stays "p", so the entity is found again and reported as changed, not as one removed and
  // one added.
  playbook.name = 'q';
  assert.deepEqual((await gitops.drift(JSON.parse(exported)))[0]?.fieldDiffs, [
    { field: 'name', repo: 'p', live: 'q' },
  ]);
  await assert.rejects(gitops.drift({ entities: [{ id: 'playbook:p' }] }), /entities\[0\]/);
});
