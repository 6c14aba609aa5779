import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeCommandPolicyService } from '../../../../adapters/node/NodeCommandPolicyService.ts';
import { NodeSettingsService } from '../../../../adapters/node/NodeSettingsService.ts';
import { AutomationManager } from '../../../automation/AutomationManager.ts';
import { manageTemplate } from './manageTemplate.ts';

test('what a playbook installs is changed like a command that it runs, and any other template freely', async (t) => {
  const directory = temporaryDirectory(t);
  const automationManager = new AutomationManager(new NodeSettingsService(directory));
  const policy = new NodeCommandPolicyService(directory);
  const asked: string[] = [];
  const { context } = createToolContext(createTerminalService(), {
    automationManager,
    commandPolicyMode: 'standard',
    commandPolicyService: {
      evaluate: (...line) => policy.evaluate(...line),
      requestApproval: async ({ command }) => {
        asked.push(command);
        return false;
      },
    },
  });
  const [used, unused] = ['used', 'unused'].map((name) =>
    automationManager.createTemplate({ name, body: 'old', variables: [] }),
  );
  automationManager.createPlaybook({
    name: 'deploy',
    steps: [{ kind: 'template', templateId: used!.id, templateTargetPath: '/etc/app.conf' }],
  });
  const update = (id: string, fields: object) => manageTemplate({ action: 'update', id, ...fields }, context);
  const bodies = () => automationManager.listTemplates().map(({ body }) => body);

  assert.match(
    await update(used!.id, { body: 'new' }),
    /^User rejected command: Let playbook "deploy" write/,
  );
  assert.deepEqual(asked, ['Let playbook "deploy" write to /etc/app.conf:\n\nnew']);
  assert.match(await update(used!.id, { name: 'renamed', body: 'old' }), /^Updated template "renamed"/);
  await update(unused!.id, { body: 'new' });
  assert.deepEqual(bodies(), ['old', 'new']);
  context.commandPolicyMode = 'safe';
  assert.match(await update(used!.id, { body: 'new' }), /^Command blocked by policy: Let playbook "deploy"/);
  context.commandPolicyMode = 'smart';
  await update(used!.id, { body: 'new' });
  assert.deepEqual([bodies(), asked.length], [['new', 'new'], 1]);
});
