/*
 * Plays three chat tasks against a scripted model and then counts the RunEvents objects left in
 * the heap, while the tab stays open and one of its commands still waits for input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { queryObjects } from 'node:v8';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { RunEvents } from './run/RunEvents.ts';

test('a run that is over leaves memory with its conversation, although its tab and its commands go on', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  model.decide('exec_command_parallel_audit', { decision: 'wait', reason: '' });
  model.expect([{ call: 'exec_command', args: { tabIdOrName, command: 'true' } }]).expect('Done.');
  model.expect([{ call: 'write_stdin', args: { tabIdOrName, sequence: ['true', 'CR'] } }]).expect('Done.');
  model
    .expect([{ call: 'exec_command', args: { tabIdOrName, command: 'read line', waitMode: 'nowait' } }])
    .expect('It runs.')
    .expect('It still runs.');
  // Each dispatch is awaited, so no run is still at work when the heap is counted.
  for (let run = 0; run < 3; run++) await host.gateway.dispatchTask('chat', 'Go on');
  const statuses = host.terminalService.getCommandTasks(tabIdOrName).map(({ status }) => status);
  assert.deepEqual(statuses, ['running', 'finished']);
  // The query collects garbage before it counts, so an object found here would still be held by
  // something.
  assert.equal(queryObjects(RunEvents, { format: 'count' }), 0);
});
