import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { FileSkillStore } from '../../../skills/FileSkillStore.ts';
import { buildSkillToolDescription, runCreateSkillTool, runSkillTool } from './skillTools.ts';

test('a skill is created, offered, loaded, and missed without ending the run', async (t) => {
  const directory = temporaryDirectory(t);
  const store = new FileSkillStore({
    getPrimaryRoot: () => directory,
    getScanRoots: () => [],
    getSkillEnabledMap: () => ({ Deploy: false }),
  });
  const skill = { name: 'Deploy', description: 'How we deploy.', content: '\n1. Build.\n' };
  const created = await runCreateSkillTool(skill, store);
  assert.match(created.message, /^Successfully created and added new skill: "Deploy"\./);
  assert.match(
    (await runCreateSkillTool(skill, store)).message,
    /^Error: Failed to create skill: .*"Deploy"/,
  );
  assert.match(
    (await runCreateSkillTool({ name: 'x' }, store)).message,
    /^Error: Invalid parameters for create_skill: /,
  );
  assert.match(
    buildSkillToolDescription(await store.getAll()),
    /<available_skills>\n {2}<skill>\n {4}<name>Deploy<\/name>\n.*\n {4}<type>Flat \(Simple\)<\/type>\n/,
  );

  // Switched off, it is not offered; called by its name, it loads.
  const path = join(directory, 'deploy.md');
  assert.deepEqual(await runSkillTool({ name: 'Deploy' }, store), {
    kind: 'text',
    message: `USEFUL_SKILL_DETAIL:\n\nname: Deploy\ndescription: How we deploy.\npath: ${path}\n\n1. Build.`,
  });
  assert.match(
    (await runSkillTool({ name: 'deploy' }, store)).message,
    /^Error: Skill "deploy" not found\.[\s\S]*\nAvailable skills:\n- Deploy: How we deploy\.\n\n/,
  );
  rmSync(path);
  const { kind, message } = await runSkillTool({ name: 'Deploy' }, store);
  assert.deepEqual([kind, message.startsWith('Error: ')], ['error', true]);
  await assert.rejects(runSkillTool({ name: 'Deploy' }, store, AbortSignal.abort()), {
    message: 'AbortError',
  });
  assert.equal((await runSkillTool({}, undefined)).message, 'Error: SkillService is not initialized.');
});
