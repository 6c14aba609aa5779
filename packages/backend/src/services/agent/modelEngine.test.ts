import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { AgentHost } from '@tovrel/testing/agentHost.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startModelEngine } from '@tovrel/testing/model/modelEngine.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { BUILTIN_TOOL_INFO } from '../AgentHelper/catalogue/builtInToolInfo.ts';

test('real chat templates take a chat after a command, a stop, and a change of the model', {
  skip: lacks('model-engine'),
}, async (t) => {
  const directory = temporaryDirectory(t);
  const [baseUrl, otherUrl] = await Promise.all(
    ['mistralai-Ministral-3-14B-Reasoning-2512', 'Qwen-Qwen3-0.6B'].map((template) =>
      startModelEngine(t, template),
    ),
  );
  const others = BUILTIN_TOOL_INFO.filter(({ name }) => name !== 'exec_command');
  const host = new AgentHost({
    directory,
    baseUrl,
    apiKey: 'any',
    models: { other: { baseUrl: otherUrl } },
    settings: {
      experimental: { taskFinishGuardEnabled: false },
      // The engine reads the request with all tools for half a minute.
      tools: { builtIn: Object.fromEntries(others.map(({ name }) => [name, false])) },
    },
  });
  t.after(() => host.close());
  writeFileSync(join(directory, '.bashrc'), 'df() { echo 10%; sleep 2; }\n');
  await host.openTab(directory);
  const say = async (sessionId: string, text: string) => {
    await host.gateway.dispatchTask(sessionId, text);
    assert.deepEqual(host.eventsOf(sessionId, 'error'), []);
    return host.storedMessages(sessionId).at(-1)?.data.content;
  };
  const useModel = (globalModelId: string) =>
    host.changeSettings({ models: { profiles: [{ id: 'profile', name: 'Profile', globalModelId }] } });

  for (const model of ['main', 'other', 'main']) {
    useModel(model);
    assert.equal(await say('task', 'Look'), 'The disk is fine.');
  }
  const started = host.nextEvent('stopped', 'command_started');
  const run = say('stopped', 'Look');
  await started;
  await host.gateway.stopTask('stopped', { waitForCompletion: true });
  await run;
  assert.equal(await say('stopped', 'Go on'), 'The disk is fine.');
});
