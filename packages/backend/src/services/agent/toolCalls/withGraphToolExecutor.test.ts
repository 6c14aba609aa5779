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
  const nodes = [
    { id: 'file', tool: 'read_file', args: { tabIdOrName, filePath: 'port' } },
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
    ...['file [OK]', 'off [FAILED]', 'unknown [FAILED]', 'typing [FAILED]', 'invalid [FAILED]'],
    ...['inner [OK]', 'off [FAILED]', 'command [OK]'],
  ]);
  assert.match(report, /4242/);
  assert.match(report, /\n42\n/);
  assert.match(report, /\nTool "read_terminal_tab" is switched off in the settings\.\n/);
  const [command] = host.eventsOf('chat', 'command_finished');
  assert.equal(command?.exitCode, 0);
});
