import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';

test('a graph runs what the agent may run itself, and fails what it may not', async (t) => {
  const { host, model, directory } = await startAgentHost(t, {
    settings: { tools: { builtIn: { read_terminal_tab: false } } },
  });
  const tabIdOrName = await host.openTab(directory);
  writeFileSync(join(directory, 'port'), '4242');
  writeFileSync(join(directory, 'plot.gif'), 'GIF89a of a plot');
  const nodes = [
    { id: 'file', tool: 'read_file', args: { tabIdOrName, filePath: 'port' } },
    { id: 'image', tool: 'read_file', args: { tabIdOrName, filePath: 'plot.gif' } },
    { id: 'off', tool: 'read_terminal_tab', args: { tabIdOrName } },
    { id: 'unknown', tool: 'format_disk', args: {} },
    { id: 'typing', tool: 'write_stdin', args: { tabIdOrName, sequence: ['x'] } },
    { id: 'invalid', tool: 'exec_command', args: { tabIdOrName } },
    { id: 'inner', tool: 'run_graph', args: { nodes: [{ id: 'off', tool: 'read_terminal_tab', args: {} }] } },
    {
      id: 'command',
      tool: 'exec_command',
      args: { tabIdOrName, command: 'echo $((6*7))' },
      dependsOn: ['file'],
    },
  ];
  model.expect([{ call: 'run_graph', args: { nodes } }]).expect('Done.');
  await host.gateway.dispatchTask('chat', 'Run it');

  const report = String(host.storedMessages('chat').find(({ type }) => type === 'tool')?.data.content);
  const statuses = Array.from(report.matchAll(/^### (\w+ \[\w+\])$/gm), ([, status]) => status);
  assert.deepEqual(statuses, [
    ...['file [OK]', 'image [FAILED]', 'off [FAILED]', 'unknown [FAILED]', 'typing [FAILED]'],
    ...['invalid [FAILED]', 'inner [OK]', 'off [FAILED]', 'command [OK]'],
  ]);
  assert.match(report, /4242/);
  assert.match(report, /\n42\n/);
  assert.match(report, /\nTool "read_terminal_tab" is switched off in the settings\.\n/);
  const [command] = host.eventsOf('chat', 'command_finished');
  assert.equal(command?.exitCode, 0);
});

test('each node has a place of its own in the chat, and none takes away the question of another', async (t) => {
  const { host, model, directory } = await startAgentHost(t, { settings: { commandPolicyMode: 'standard' } });
  const tabIdOrName = await host.openTab(directory);
  const asked = host.nextEvent('chat', 'command_ask');
  host.agent.setPluginTools([{ name: 'until_asked', handler: () => asked }]);
  const readLater = [
    { id: 'pause', tool: 'until_asked', args: {} },
    { id: 'read', tool: 'read_terminal_tab', args: { tabIdOrName }, dependsOn: ['pause'] },
  ];
  const nodes = [
    { id: 'fleet', tool: 'run_fleet_command', args: { targets: [tabIdOrName], command: 'uptime' } },
    { id: 'beside', tool: 'run_graph', args: { nodes: readLater } },
  ];
  model.expect([{ call: 'run_graph', args: { nodes } }]).expect('Done.');
  const hasRead = host.nextEvent('chat', 'sub_tool_finished');
  const run = host.gateway.dispatchTask('chat', 'Run it');
  await hasRead;

  const question = host.uiHistory.getMessages('chat').find(({ type }) => type === 'ask');
  assert.equal(question?.metadata?.approvalId, (await asked).approvalId);
  host.gateway.submitFeedback((await asked).approvalId, { decision: 'allow' });
  await run;
  const blocks = host.uiHistory.getMessages('chat').filter(({ type }) => type === 'sub_tool');
  assert.deepEqual(
    blocks.map(({ metadata }) => [metadata?.subToolTitle, metadata?.output?.split('\n')[0]]),
    [
      ['Fleet: 1 target(s)', 'Fleet command finished on 1 target(s): 1 ok, 0 failed/errored.'],
      ['Read Local Tab', 'Terminal: Local (id=local-1, type=local)'],
    ],
  );
});

test('a graph that is stopped at a question is remembered for the nodes that have run', async (t) => {
  const { host, model, directory } = await startAgentHost(t, { settings: { commandPolicyMode: 'standard' } });
  const tabIdOrName = await host.openTab(directory);
  const nodes = [
    { id: 'one', tool: 'exec_command', args: { tabIdOrName, command: 'touch one' } },
    { id: 'two', tool: 'exec_command', args: { tabIdOrName, command: 'touch two' }, dependsOn: ['one'] },
  ];
  model.expect([{ call: 'run_graph', args: { nodes } }]);
  const first = host.nextEvent('chat', 'command_ask');
  const run = host.gateway.dispatchTask('chat', 'Run it');
  const { approvalId } = await first;
  const second = host.nextEvent('chat', 'command_ask');
  host.gateway.submitFeedback(approvalId, { decision: 'allow' });
  await second;
  await host.gateway.stopTask('chat');
  await run;

  assert.match(String(host.storedMessages('chat').at(-1)?.data.content), /It may have taken effect/);
});
