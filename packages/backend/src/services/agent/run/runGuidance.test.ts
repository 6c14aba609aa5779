/*
 * Plays whole tasks through a test host with a scripted model and checks what steers a run or ends
 * it early. Each test starts its own host, queues the model's answers with `expect` before the
 * dispatch that uses them, and lets `decide` fix the outcome of side decisions. After the awaited
 * dispatch, the assertions compare three records: the requests the model received, the events sent
 * to clients and the messages stored for the session.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import type { ModelRequestBody } from '@tovrel/testing/model/modelRequestRules.ts';

const SESSION = 'chat';

/**
 * Content that is not a plain string is turned into JSON, so that the assertions can search every
 * message as text.
 */
function textsOf({ messages }: ModelRequestBody): string[] {
  return messages.map(({ content }) => (typeof content === 'string' ? content : JSON.stringify(content)));
}

test('an answer that leaves the task unfinished is sent back once', async (t) => {
  const { host, model } = await startAgentHost(t);
  model.decide('task_completion_guard', { is_fully_completed: false, reason: 'half done' });
  model.expect('Half.').expect('All of it.');
  await host.gateway.dispatchTask(SESSION, 'Do it all');
  // Index 0 is the request answered with "Half."; index 1 is the one sent after the guard's
  // verdict, and its last message must carry the instruction.
  const request = model.mainRequests[1]!.body;
  assert.match(textsOf(request).at(-1)!, /^AGENT_CONTINUE_INSTRUCTION:\ngo on\n- Once finished, /);
  // Two answers but a single `done`: being sent back belongs to the same turn.
  assert.equal(host.eventsOf(SESSION, 'done').length, 1);
  assert.deepEqual(
    host.eventsOf(SESSION, 'say').map(({ content }) => content),
    ['Half.', 'All of it.'],
  );
});

test('a run that has lost its way is corrected while it works', async (t) => {
  const { host, model } = await startAgentHost(t);
  model.decide('self_correction_audit', { is_on_reasonable_path: false, reason: 'circles' });
  const isCorrected = (body: ModelRequestBody) =>
    textsOf(body).some((text) => text.startsWith('AGENT_SELF_CORRECTION_CONSTRAINT:\nCheck the last'));
  // The tool goes on until the correction has had its time to come.
  host.agent.setPluginTools([
    { name: 'look', handler: () => new Promise((resolve) => setTimeout(resolve, 50)) },
  ]);
  // The tool answers match only while a request holds no correction, and the closing answer only
  // once it does. 45 passes of about 50 ms give the audit, which runs beside the task, a little
  // over two seconds to deliver.
  for (let pass = 0; pass < 45; pass++) {
    model.expect([{ call: 'look', args: { pass } }], { when: (body) => !isCorrected(body) });
  }
  model.expect('Back on the path.', { when: isCorrected });
  await host.gateway.dispatchTask(SESSION, 'Find it');
  const corrected = model.mainRequests.findIndex(({ body }) => isCorrected(body));
  // The index counts from zero, so 8 means the ninth request at the earliest. A correction that
  // never came gives -1 and fails here too.
  assert.ok(corrected >= 8, `corrected in pass ${corrected + 1}`);
  assert.equal(host.eventsOf(SESSION, 'say').at(-1)?.content, 'Back on the path.');
});

const SUMMARY = 'WHAT_HAVE_DONE_IN_THE_PAST:\nSUM\n\n';

test('a conversation that outgrows the context goes on from a summary', async (t) => {
  // The reported usage, not the length of these short texts, fills the context: 15,010 tokens of a
  // window of 20,000 after each answer.
  const { host, model } = await startAgentHost(t, {
    models: { main: { maxTokens: 20_000 } },
    model: { usage: { prompt: 15_000, completion: 10 } },
  });
  for (const text of ['One', 'Two', 'Three', 'Four']) {
    model.expect(`${text}!`);
    await host.gateway.dispatchTask(SESSION, text);
  }
  // Drops the first message of each request and keeps what follows the last request marker. A
  // summary stands in the same message before the oldest kept request, so the split removes it,
  // and it is checked separately below.
  const seen = model.mainRequests.map(({ body }) =>
    textsOf(body)
      .slice(1)
      .map((text) => text.split('_REQUEST_IS:\n').at(-1)),
  );
  assert.deepEqual(seen.slice(2), [
    ['Two', 'Two!', 'Three'],
    ['Three', 'Three!', 'Four'],
  ]);
  const summaries = model.mainRequests.map(({ body }) => textsOf(body)[1]!.startsWith(SUMMARY));
  assert.deepEqual(summaries, [false, false, true, true]);
  // One boundary for each of the third and fourth turns, the two whose requests begin with a
  // summary.
  assert.equal(host.eventsOf(SESSION, 'compaction_boundary').length, 2);
  assert.match(JSON.stringify(host.storedMessages(SESSION)[1]), /One/, 'nothing leaves the history');
});

test('a call of a switched-off tool ends the turn before any call runs', async (t) => {
  const { host, model } = await startAgentHost(t);
  host.changeSettings({ tools: { builtIn: { write_stdin: false } } });
  model.expect([
    'Let me type.',
    { call: 'read_terminal_tab', args: { tabIdOrName: 'x' } },
    { call: 'write_stdin', args: { tabIdOrName: 'x', sequence: ['y'] } },
  ]);
  await host.gateway.dispatchTask(SESSION, 'Type y');
  // The tool was not even offered in the request; the scripted model calls it all the same.
  assert.ok(!model.mainRequests[0]!.body.tools!.some((tool) => tool.function.name === 'write_stdin'));
  // `read_terminal_tab` comes first and is not the one switched off, yet it must not start either:
  // the answer is refused as a whole.
  assert.equal(host.eventsOf(SESSION, 'sub_tool_started').length, 0);
  assert.equal(host.eventsOf(SESSION, 'done').length, 1);
  // The calls that never ran must not keep the session from taking another task.
  model.expect('Fine.');
  await host.gateway.dispatchTask(SESSION, 'Never mind');
  assert.equal(host.eventsOf(SESSION, 'say').at(-1)?.content, 'Fine.');
});

test('credentials in a call reach the tool and neither the clients nor the history', async (t) => {
  const { host, model } = await startAgentHost(t);
  const received: unknown[] = [];
  // `void` discards the new length that `push` returns, so the tool yields undefined.
  host.agent.setPluginTools([{ name: 'login', handler: (args) => void received.push(args) }]);
  model.expect([{ call: 'login', args: { user: 'me', password: 'hunter2222' } }]).expect('In.');
  await host.gateway.dispatchTask(SESSION, 'Log in');
  assert.deepEqual(received, [{ user: 'me', password: 'hunter2222' }]);
  assert.doesNotMatch(JSON.stringify([host.events, host.storedMessages(SESSION)]), /hunter2222/);
  assert.match(JSON.stringify(model.mainRequests[1]!.body), /hunter2222/, 'the running state keeps them');
});

test('a run that goes in circles stops at the step limit and says so', async (t) => {
  const { host, model } = await startAgentHost(t, { settings: { recursionLimit: 13 } });
  host.agent.setPluginTools([{ name: 'look', handler: () => 'nothing new' }]);
  // Three passes exhaust the 13 steps, since a step is smaller than a pass of the model; hence no
  // closing answer is queued.
  for (let pass = 0; pass < 3; pass++) model.expect([{ call: 'look', args: { pass } }]);
  await host.gateway.dispatchTask(SESSION, 'Find it');
  assert.match(host.eventsOf(SESSION, 'error')[0]!.message, /13 steps/);
  assert.equal(host.eventsOf(SESSION, 'done').length, 0);
  // The results of all three passes are stored although the run ended in an error.
  assert.equal(host.storedMessages(SESSION).filter(({ type }) => type === 'tool').length, 3);
});
