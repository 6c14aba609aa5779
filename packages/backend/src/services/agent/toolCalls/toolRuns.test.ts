import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { type AgentHost, startAgentHost } from '@tovrel/testing/agentHost.ts';
import type { ModelRequestBody } from '@tovrel/testing/model/modelRequestRules.ts';
import type { AnswerPart } from '@tovrel/testing/model/scriptedModel.ts';

const SESSION = 'chat';
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** The results that the model has read, by tool name. */
function resultsOf(host: AgentHost): [string | undefined, string][] {
  return host
    .storedMessages(SESSION)
    .filter(({ type }) => type === 'tool')
    .map(({ data }) => [data.name, String(data.content)]);
}

test('side models keep odd input from a tab and long commands from the run', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  model.decide('write_stdin', { decision: 'block', reason: 'use ETX' });
  model.decide('exec_command_parallel_audit', { decision: 'nowait', reason: 'it never ends' });
  model.expect([{ call: 'write_stdin', args: { tabIdOrName, sequence: ['touch typed', '^C'] } }]);
  model.expect([{ call: 'exec_command', args: { tabIdOrName, command: 'read -t 60 line' } }]);
  model.expect('Started.').expect('It still runs.');
  await host.gateway.dispatchTask(SESSION, 'Start it');
  const [typed, command] = resultsOf(host);
  assert.match(typed![1], /^This call was blocked because the auditor found issues: use ETX\n/);
  assert.match(command![1], /^This command has been switched to nowait mode because it never ends\./);
  assert.doesNotMatch(host.terminalService.getRecentOutput(tabIdOrName), /touch/);
});

test('a notice ends a wait, and the calls behind it do not run', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  const command: AnswerPart = {
    call: 'exec_command',
    args: { tabIdOrName, command: 'sleep 0.3', waitMode: 'nowait' },
  };
  const read: AnswerPart = { call: 'read_terminal_tab', args: { tabIdOrName } };
  model.expect([command]);
  model.expect([
    read,
    { call: 'wait', args: { seconds: 120 } },
    { ...read, args: { tabIdOrName, lines: 5 } },
  ]);
  model.expect('It has ended.');
  await host.gateway.dispatchTask(SESSION, 'Sleep a little');
  assert.deepEqual(
    resultsOf(host).map(([name]) => name),
    ['exec_command', 'read_terminal_tab', 'wait'],
  );
  const { messages } = model.mainRequests[2]!.body;
  assert.deepEqual(
    messages.at(-5)?.tool_calls?.map((call) => call.function.name),
    ['read_terminal_tab', 'wait'],
  );
  assert.match(String(messages.at(-1)?.content), /^AGENT_NOTIFICATION:/);
});

test('a picture that the model opens is shown to it', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  writeFileSync(join(directory, 'pixel.png'), PIXEL);
  model.expect([{ call: 'read_file', args: { tabIdOrName, filePath: 'pixel.png' } }]).expect('One pixel.');
  await host.gateway.dispatchTask(SESSION, 'What is in it?');
  const { messages } = model.mainRequests[1]!.body;
  assert.deepEqual(
    messages.slice(-3).map(({ role }) => role),
    ['tool', 'assistant', 'user'],
  );
  assert.match(JSON.stringify(messages.at(-1)), new RegExp(PIXEL.toString('base64').slice(0, 20)));
});

test('a chat goes on without a picture that the provider refuses', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  writeFileSync(join(directory, 'pixel.png'), PIXEL);
  const error = { message: 'messages[3]: unknown variant `image_url`, expected `text`' };
  const when = ({ messages }: ModelRequestBody) => JSON.stringify(messages).includes('"image_url"');
  for (let refusal = 0; refusal < 9; refusal++) model.expect([{ status: 400, error }], { when });
  const open = { call: 'read_file', args: { tabIdOrName, filePath: 'pixel.png' } };
  model.expect([open]).expect([open]).expect('I cannot see it.').expect('Two.');
  await host.gateway.dispatchTask(SESSION, 'What is in it?');
  assert.match(resultsOf(host)[1]![1], /^Current model does not support image input/);
  const notices = host
    .storedMessages(SESSION)
    .filter(({ data }) => /cannot see the images/.test(String(data.content)));
  assert.equal(notices.length, 1);
  const [alert, ...others] = host.eventsOf(SESSION, 'alert');
  assert.match(alert!.message, /asked without them: 400 .*unknown variant/);
  assert.deepEqual(others, []);
  await host.gateway.dispatchTask(SESSION, 'Then what is 1 + 1?');
  assert.deepEqual(host.eventsOf(SESSION, 'error'), []);
});

test('tools that only read run side by side, and their results keep the order of the calls', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  model.expect([
    { call: 'read_command_output', args: { tabIdOrName, history_command_match_id: 'none' } },
    { call: 'read_terminal_tab', args: { tabIdOrName } },
  ]);
  model.expect('Nothing.');
  await host.gateway.dispatchTask(SESSION, 'Look');
  const results = resultsOf(host);
  assert.match(results[0]![1], /"none" not found/);
  assert.match(results[1]![1], /current visible state/);
});

test('tools run, and stand in the chat, by whatever names servers and plugins give them', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const { mcpToolService } = host.services;
  const args = [fileURLToPath(import.meta.resolve('@tovrel/testing/mcpTestServer.ts'))];
  const mcpServers = { 'My files (büro)': { command: process.execPath, args, cwd: directory, enable: true } };
  writeFileSync(mcpToolService.getConfigPath(), JSON.stringify({ mcpServers }));
  await mcpToolService.reloadAll();
  host.agent.setPluginTools([{ name: 'dns.look up', handler: () => '10.0.0.1' }]);
  model.expect([
    { call: 'My_files__b_ro___echo', args: { text: 'Hello.' } },
    { call: 'dns_look_up', args: {} },
  ]);
  model.expect('Done.');
  await host.gateway.dispatchTask(SESSION, 'Call them');
  assert.deepEqual(
    resultsOf(host).map(([, text]) => text),
    ['Hello.', '10.0.0.1'],
  );

  model.expect([{ call: 'My_files__b_ro___wait', args: {} }]);
  const atWork = host.nextEvent(SESSION, 'sub_tool_started');
  const run = host.gateway.dispatchTask(SESSION, 'Call one that never answers');
  await atWork;
  await host.gateway.stopTask(SESSION);
  await run;
  const steps = host.uiHistory.getMessages(SESSION).filter(({ metadata }) => metadata?.output !== undefined);
  assert.deepEqual(
    steps.map(({ metadata }) => [metadata?.toolName ?? metadata?.subToolTitle, metadata?.output]),
    [
      ['My files (büro)__echo', 'Hello.'],
      ['dns.look up', '10.0.0.1'],
      ['My files (büro)__wait', ''],
    ],
  );
});

test('a plugin tool runs with whole arguments only, and does not tell secrets when it fails', async (t) => {
  const { host, model } = await startAgentHost(t);
  const removed: unknown[] = [];
  const handler = (args: unknown) => {
    removed.push(args);
    throw new Error('Login refused: {"password":"hunter2222"}');
  };
  host.agent.setPluginTools([{ name: 'remove_hosts', handler }]);
  model.expect([{ call: 'remove_hosts', args: '{"names":["web1","we' }]);
  model.expect([{ call: 'remove_hosts', args: { names: ['web1'] } }]).expect('I cannot.');
  await host.gateway.dispatchTask(SESSION, 'Remove web1');
  assert.deepEqual(removed, [{ names: ['web1'] }]);
  assert.deepEqual(
    resultsOf(host).map(([, text]) => text),
    [
      'Plugin tool "remove_hosts" error: The arguments are not a JSON object.',
      'Plugin tool "remove_hosts" error: Login refused: {"[REDACTED:CREDENTIAL]"}',
    ],
  );
});

test('a mentioned chat reaches the model as a file that it can read', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  await host.openTab(directory);
  model.expect('The port is 4242.');
  await host.gateway.dispatchTask('other', 'Which port?');
  model.expect('I see.');
  await host.gateway.dispatchTask(
    SESSION,
    'As in [MENTION_PASS_CHAT:#other##Ports#] and [MENTION_PASS_CHAT:#gone#]',
  );
  const request = String(model.mainRequests[1]!.body.messages.at(-1)?.content);
  const path = /Markdown Export Path: (.*)/.exec(request)?.[1];
  assert.ok(path);
  assert.match(request, /Recommended read_file args: tabIdOrName="local-1"/);
  assert.match(request, /Chat Session ID: gone\nStatus: not found/);
  model.expect([{ call: 'read_file', args: { tabIdOrName: 'local-1', filePath: path } }]).expect('4242.');
  await host.gateway.dispatchTask(SESSION, 'Read it');
  assert.match(resultsOf(host)[0]![1], /The port is 4242/);
});
