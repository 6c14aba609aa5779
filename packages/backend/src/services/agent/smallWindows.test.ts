import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import type { ModelRequestBody } from '@tovrel/testing/model/modelRequestRules.ts';

const SETTINGS = { experimental: { taskFinishGuardEnabled: false } };

const toolNames = ({ tools = [] }: ModelRequestBody) =>
  (tools as { function: { name: string } }[]).map((tool) => tool.function.name);

test('hundreds of saved hosts stand once in a chat, and only as their number before a small model', async (t) => {
  const ssh = Array.from({ length: 400 }, (_, n) => ({
    id: `ssh-${n}`,
    name: `web-${n}.example.org`,
    host: `10.0.${n >> 8}.${n & 255}`,
    port: 22,
    username: 'deploy',
    authMethod: 'password' as const,
  }));
  const { host, model } = await startAgentHost(t, {
    settings: { ...SETTINGS, connections: { ssh } },
    models: { main: { maxTokens: 128_000 } },
  });
  for (let question = 0; question < 25; question++) {
    model.expect('Yes.');
    await host.gateway.dispatchTask('long', `Question ${question}?`);
  }
  const last = JSON.stringify(model.requests.at(-1)!.body.messages);
  assert.equal(last.split('web-399.example.org').length, 2);
  assert.match(last, /Question 0\?/);

  host.changeSettings({
    models: {
      items: host.settingsService.getSettings().models.items.map((item) => ({ ...item, maxTokens: 32_768 })),
    },
  });
  model.expect('Yes.');
  await host.gateway.dispatchTask('short', 'Which hosts are there?');
  const small = JSON.stringify(model.requests.at(-1)!.body.messages);
  assert.match(small, /Saved SSH Connections: 400, .*manage_ssh_connection/);
});

test('the model knows its workspace also once a summary stands for the request that told it', async (t) => {
  const ssh = [
    { id: 'a', name: 'web-a', host: '10.0.0.1', port: 22, username: 'u', authMethod: 'password' as const },
  ];
  const { host, model } = await startAgentHost(t, {
    settings: { ...SETTINGS, connections: { ssh } },
    models: { main: { maxTokens: 40_000 } },
  });
  for (let question = 0; question < 8; question++) {
    model.expect('Yes.');
    await host.gateway.dispatchTask('chat', `Question ${question}? ${'lorem ipsum '.repeat(2000)}`);
    const sent = JSON.stringify(model.requests.at(-1)!.body.messages);
    assert.equal(sent.split('Name: web-a').length, 2, `question ${question}`);
  }
  assert.ok(host.eventsOf('chat', 'compaction_boundary').length > 0);
});

test('a chat that was summed up stays as it is while its model fails', async (t) => {
  const { host, model } = await startAgentHost(t, {
    settings: SETTINGS,
    models: { main: { maxTokens: 60_000 } },
  });
  const say = (text: string) => host.gateway.dispatchTask('chat', text);
  for (const prompt of [20_000, 30_000, 55_000]) {
    model.expect(['Yes.', { usage: { prompt, completion: 10 } }]);
    await say('And now?');
  }
  for (let attempt = 0; attempt < 3; attempt++) {
    model.expect([{ status: 400, error: { message: 'No credit left.' } }]);
    await say('Go on.');
  }
  assert.equal(host.eventsOf('chat', 'compaction_boundary').length, 1);
});

test('a small model gets the tools that its window has room for, and the chat says so once', async (t) => {
  const { host, model } = await startAgentHost(t, {
    settings: SETTINGS,
    models: { main: { maxTokens: 16_000 } },
  });
  for (const question of ['one', 'two']) {
    model.expect('Yes.');
    await host.gateway.dispatchTask('chat', question);
  }
  const offered = toolNames(model.requests.at(-1)!.body);
  assert.ok(
    ['exec_command', 'read_file', 'edit_file', 'open_terminal_tab'].every((name) => offered.includes(name)),
  );
  assert.ok(!offered.includes('manage_playbook'));
  const alerts = host.eventsOf('chat', 'alert').map(({ message }) => message);
  assert.equal(alerts.length, 1);
  assert.match(alerts[0]!, /window of 16,000 tokens, .* gets the \d+ of \d+/);
});

test('a window that is smaller than the settings say costs tools, not the chat; one without any room is named', async (t) => {
  const { host, model } = await startAgentHost(t, { settings: SETTINGS });
  const refuse = (limit: number) =>
    model.expect([
      { status: 400, error: { message: `This model's maximum context length is ${limit} tokens.` } },
    ]);
  refuse(16_384);
  model.expect('Yes.');
  await host.gateway.dispatchTask('small', 'Hello?');
  assert.ok(!toolNames(model.requests.at(-1)!.body).includes('manage_playbook'));
  assert.equal(host.eventsOf('small', 'error').length, 0);

  for (let request = 0; request < 3; request++) refuse(4096);
  await host.gateway.dispatchTask('tiny', 'Hello?').catch(() => {});
  const said = JSON.stringify(host.events.filter(({ sessionId }) => sessionId === 'tiny'));
  assert.match(said, /window of 4,096 tokens.*at least 1\d,000/);
});

test('a server that cuts its requests without a word is found out', async (t) => {
  const { host, model } = await startAgentHost(t, { settings: SETTINGS });
  model.expect(['Who am I?', { usage: { prompt: 2050, completion: 5 } }]);
  await host.gateway.dispatchTask('chat', 'Which disk is full?');
  const [alert] = host.eventsOf('chat', 'alert');
  assert.match(alert!.message, /read only 2,050 of some .*OLLAMA_CONTEXT_LENGTH/);
});
