/*
 * Runs a whole agent host against a scripted model and checks what is left behind. A test queues
 * the model's answers with `model.expect`, sends a message through the gateway, and then reads the
 * stored conversation, the events and the ledger of runs. Answers must be queued before the
 * request that consumes them, and a wait for an event must begin before the run that causes it.
 * Many tests finish with `assertGoesOn`, because a stop, a crash or a failure must also leave a
 * conversation that can be continued.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import { type AgentHost, startAgentHost } from '@tovrel/testing/agentHost.ts';
import {
  type AnswerPart,
  Pause,
  type ScriptedAnswer,
  startScriptedModel,
} from '@tovrel/testing/model/scriptedModel.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { HISTORY_SQLITE_FILE_NAME } from '../history/storagePaths.ts';

/**
 * Stored as the result of a call that a stop cut off. The tests compare it word for word, so a
 * change of the agent's wording has to be made here too.
 */
const STOPPED =
  'The run was stopped before this call ended, so its result is lost. It may have taken effect, and a command may still be running: check that before you repeat it.';
const SESSION = 'chat';

/** What was said in the stored conversation: the user's requests, the answers, and the tools with what they answered. */
function transcript(host: AgentHost, sessionId = SESSION): string[] {
  // A stored request may have other text before its marker, so only what follows the last marker
  // counts. Calls are added in brackets: an answer without text that calls `check` reads "agent:
  // [check]", with two spaces.
  return host.storedMessages(sessionId).flatMap(({ type, data }) => {
    const text = typeof data.content === 'string' ? data.content : JSON.stringify(data.content);
    if (type === 'system') return [];
    if (type === 'human') return [`user: ${text.split(/REQUEST(?:_IS)?:\n/).at(-1)}`];
    if (type === 'tool') return [`${data.name}: ${text}`];
    const calls = data.tool_calls?.map(({ name }) => name).join() ?? '';
    return [`agent: ${text}${calls && ` [${calls}]`}`];
  });
}

/** Every tool call has its result, and every result its call, in the stored conversation. */
function assertWhole(host: AgentHost, sessionId = SESSION): void {
  const messages = host.storedMessages(sessionId);
  const calls = messages.flatMap(({ data }) => data.tool_calls?.map(({ id }) => id) ?? []);
  const results = messages.flatMap(({ type, data }) => (type === 'tool' ? [data.tool_call_id] : []));
  // The two lists are compared in order, so a missing result, a surplus one and results in another
  // order than their calls all fail.
  assert.deepEqual(results, calls);
}

/** After whatever has happened, the next message gets its answer. */
async function assertGoesOn(
  { host, model }: Awaited<ReturnType<typeof startAgentHost>>,
  sessionId = SESSION,
): Promise<void> {
  // The check before the new message shows that the stored conversation was already whole, and was
  // not just mended by the next run.
  assertWhole(host, sessionId);
  model.expect('I go on.');
  await host.gateway.dispatchTask(sessionId, 'And now?');
  assert.deepEqual(transcript(host, sessionId).slice(-2), ['user: And now?', 'agent: I go on.']);
  assertWhole(host, sessionId);
}

test('a message runs several tools in the tab and ends with an answer', async (t) => {
  const started = await startAgentHost(t);
  const { host, model } = started;
  const tabIdOrName = await host.openTab(temporaryDirectory(t));
  // The shell has to do the sum: "sum=42" is not in the command itself, so finding it proves that
  // output came back.
  const command = 'echo sum=$((40+2))';
  model.expect(['Let me look.', { call: 'exec_command', args: { tabIdOrName, command } }]);
  // Three calls in one answer, the last with arguments that cannot be parsed. It must get a result
  // that explains the mistake, without costing the other two theirs.
  model.expect([
    { call: 'write_file', args: { tabIdOrName, filePath: 'note.txt', content: 'hello' } },
    { call: 'read_file', args: { tabIdOrName, filePath: 'note.txt' } },
    { call: 'read_file', args: 'not JSON' },
  ]);
  model.expect('It is done.');
  await host.gateway.dispatchTask(SESSION, 'Please work');

  assertWhole(host);
  // Tool results have several lines; the first is enough to compare the order of the conversation.
  const lines = transcript(host).map((line) => line.split('\n')[0]);
  assert.deepEqual(lines.slice(0, 2), ['user: Please work', 'agent: Let me look. [exec_command]']);
  assert.match(transcript(host)[2]!, /sum=42/);
  assert.deepEqual(lines[3], 'agent:  [write_file,read_file,read_file]');
  assert.match(transcript(host)[5]!, /00001\| hello/);
  assert.match(transcript(host)[6]!, /not a JSON object.*filePath/s, 'the model reads what its call lacks');
  assert.equal(lines.at(-1), 'agent: It is done.');

  // Token counts are left out, since this test is about the order of the other events. The two
  // `file_read` events stand for both reads, the malformed one included.
  const seen = host.events.map(({ event }) => event.type).filter((type) => type !== 'tokens_count');
  assert.deepEqual(seen, [
    'user_input',
    'say',
    'command_started',
    'command_finished',
    'file_edit',
    'file_read',
    'file_read',
    'say',
    'debug_history',
    'done',
  ]);
  const [run] = host.ledger.listRuns({ sessionId: SESSION });
  assert.equal(run?.status, 'completed');
  // One usage event for each of the three answers that the model gave.
  assert.equal(run?.usageEvents, 3);
  assert.equal(model.mainRequests[0]?.body.messages[0]?.role, 'system');
  await assertGoesOn(started);
});

const BUSY = { status: 503, error: { message: 'Service unavailable' } };
/**
 * Each entry queues its answers in order, the accident first, and names the one answer that must
 * be stored and the alerts shown on the way. The text "The ans" from the cut stream must not
 * appear in what is stored. A finish that announces a missing tool call is repeated without any
 * alert.
 */
const ACCIDENTS: Record<string, { answers: ScriptedAnswer[]; said: string; alerts: string[] }> = {
  'a stream cut in the middle': {
    answers: [['The ans', { cut: true }], 'The answer.'],
    said: 'The answer.',
    alerts: ['Retrying (1/4)...'],
  },
  'too many requests': {
    answers: [[{ status: 429, error: { message: 'Rate limit reached' } }], 'The answer.'],
    said: 'The answer.',
    alerts: ['Retrying (1/4)...'],
  },
  'a busy provider': { answers: [[BUSY], 'The answer.'], said: 'The answer.', alerts: ['Retrying (1/4)...'] },
  'a provider that says when it has time': {
    answers: [[{ ...BUSY, retryAfter: '2' }], 'The answer.'],
    said: 'The answer.',
    alerts: ["The model's provider asks for a pause. Retrying (1/4) in 2 seconds...", 'Retrying (1/4)...'],
  },
  'a finish without the announced tool call': {
    answers: [[{ finish: 'tool_calls' }], 'The answer.'],
    said: 'The answer.',
    alerts: [],
  },
};

for (const [accident, { answers, said, alerts }] of Object.entries(ACCIDENTS)) {
  test(`the answer survives ${accident}`, async (t) => {
    const started = await startAgentHost(t);
    const { host, model } = started;
    for (const answer of answers) model.expect(answer);
    await host.gateway.dispatchTask(SESSION, 'Answer');
    assert.deepEqual(transcript(host), ['user: Answer', `agent: ${said}`]);
    assert.deepEqual(
      host.eventsOf(SESSION, 'alert').map(({ message }) => message),
      alerts,
    );
    await assertGoesOn(started);
  });
}

test('a run that ends before its work is done says why', async (t) => {
  const { host, model } = await startAgentHost(t, { settings: { tools: { builtIn: { wait: false } } } });
  const cases: [AnswerPart[], RegExp][] = [
    [['The ans', { finish: 'length' }], /output limit/],
    [['The ans', { finish: 'content_filter' }], /content filter/],
    [[{ call: 'wait', args: { seconds: 5 } }], /"wait", which is switched off in the settings/],
  ];
  // The index serves as the session id, so each case has a conversation of its own and its last
  // alert cannot come from another case.
  for (const [index, [answer, reason]] of cases.entries()) {
    model.expect(answer);
    await host.gateway.dispatchTask(`${index}`, 'Answer');
    assert.match(host.eventsOf(`${index}`, 'alert').at(-1)!.message, reason);
  }
});

test('a branch from an answer that took several attempts shows the whole answer', async (t) => {
  const { host, model } = await startAgentHost(t);
  // The first attempt breaks off after "The ans". The branch is made from the stored answer's id
  // and must show the second attempt's text, both in the model's history and in the chat view.
  model.expect(['The ans', { cut: true }]).expect('The answer.');
  await host.gateway.dispatchTask(SESSION, 'Answer');
  const answerId = getMessageId(host.storedMessages(SESSION).at(-1)!)!;
  host.agent.branchFromMessage(SESSION, answerId, 'branch');
  assert.equal(transcript(host, 'branch').at(-1), 'agent: The answer.');
  assert.equal(host.uiHistory.getMessages('branch').at(-1)?.content, 'The answer.');
});

// Two entries offer the model "spare", so the model's name alone does not tell which was taken.
// The alert does: "Spare model" is the name of the entry `chosen`, to which the profile points.
test('the fallback entry that the profile names answers for a model whose key is refused', async (t) => {
  const started = await startAgentHost(t, {
    models: {
      main: { apiKey: 'wrong' },
      elsewhere: { model: 'spare', apiKey: 'of another provider' },
      chosen: { model: 'spare', name: 'Spare model' },
    },
    profile: { fallbackModels: ['chosen'] },
    settings: { experimental: { taskFinishGuardEnabled: false } },
  });
  const { host, model } = started;
  model.expect('From the spare one.', { model: 'spare' });
  await host.gateway.dispatchTask(SESSION, 'Answer');
  assert.deepEqual(transcript(host), ['user: Answer', 'agent: From the spare one.']);
  const [alert] = host.eventsOf(SESSION, 'alert');
  assert.equal(alert?.message, 'Primary model failed — failing over to Spare model');
  await assertGoesOn(started);
});

test('a failure that no attempt can mend is told once and leaves the request in the history', async (t) => {
  const started = await startAgentHost(t);
  const { host, model } = started;
  const message = 'This model has a maximum context length of 10 tokens';
  model.expect([{ status: 400, error: { message } }]);
  await host.gateway.dispatchTask(SESSION, 'Answer');
  assert.deepEqual(transcript(host), ['user: Answer']);
  // Errors and "done" are counted together: the failed run must report its end exactly once, not
  // as an error and then as done.
  const ends = host.events.filter(({ event }) => event.type === 'error' || event.type === 'done');
  assert.equal(ends.length, 1);
  assert.match(host.eventsOf(SESSION, 'error')[0]!.message, /maximum context length/);
  assert.equal(host.ledger.listRuns({ sessionId: SESSION })[0]?.status, 'failed');
  await assertGoesOn(started);
});

test('a run without a usable model says what to set, on the screen and once in the log', async (t) => {
  const { host } = await startAgentHost(t, { models: { main: { apiKey: '' } } });
  const log = t.mock.method(console, 'error', () => {});
  // The wait for the event is set up before the message is sent, so the error cannot be missed.
  // Clearing the recorded log after each round lets the comparison show that this one failure was
  // logged once, with the text that the screen showed.
  const tell = async (reason: RegExp) => {
    const [failed] = await Promise.all([
      host.nextEvent(SESSION, 'error'),
      host.gateway.dispatchTask(SESSION, 'Hi'),
    ]);
    assert.match(failed.message, reason);
    const logged = log.mock.calls.map(({ arguments: [, text] }) => text);
    log.mock.resetCalls();
    assert.deepEqual(logged, [failed.message]);
  };
  await tell(/^Cannot initialize session model binding for profile: profile\. .*set "apiKey" of "main"/);
  // Going from an empty key to a wrong one moves the failure from the binding of the model to the
  // provider's answer, which is a 401.
  const items = host.settingsService.getSettings().models.items.map((item) => ({ ...item, apiKey: 'wrong' }));
  host.changeSettings({ models: { items } });
  await tell(/^401 invalid api key \(set "apiKey" of "main"/);
  host.changeSettings({ models: { profiles: [], activeProfileId: '' } });
  await tell(/^The agent has no model yet\. .*KORBACKEND_MODEL/);
  // Three failed runs, each with its request and one error, make six events in a row.
  assert.deepEqual(
    host.events.map(({ event }) => event.type),
    Array(3).fill(['user_input', 'error']).flat(),
  );
});

test('a stop keeps what was done and said, in every phase of a run', async (t) => {
  const started = await startAgentHost(t);
  const { host, model, directory } = started;
  const tabIdOrName = await host.openTab(directory);
  const exec = (command: string): AnswerPart => ({ call: 'exec_command', args: { tabIdOrName, command } });

  // Each phase names the model's answer, a promise that tells when the run has got that far, and
  // what the stop must leave after the request. The key is also the session id, which is why the
  // waits below name "text", "command" and "approval".
  const phases: Record<string, { answer: ScriptedAnswer; reached: () => Promise<unknown>; left: string[] }> =
    {};
  const beforeText = new Pause();
  phases.silence = { answer: [beforeText, 'never'], reached: () => beforeText.reached, left: [] };
  const inText = new Pause();
  phases.text = {
    answer: ['Half an ', inText, 'answer'],
    // The pause alone only shows how far the model has sent. Waiting for the `say` event as well
    // makes sure that the agent has taken in "Half an " before it is stopped.
    reached: () => Promise.all([inText.reached, host.nextEvent('text', 'say')]),
    left: ['agent: Half an '],
  };
  // `read` waits up to 60 seconds for a line that nobody types, so the command is still running
  // when the stop comes.
  phases.command = {
    answer: [exec('read -t 60 line')],
    reached: () => host.nextEvent('command', 'command_started'),
    left: ['agent:  [exec_command]', `exec_command: ${STOPPED}`],
  };
  // The command was never approved, so the call leaves no trace: only the text before it is
  // stored, without brackets and without a result.
  phases.approval = {
    answer: ['May I?', exec('shutdown now')],
    reached: () => host.nextEvent('approval', 'command_ask'),
    left: ['agent: May I?'],
  };

  for (const [phase, { answer, reached, left }] of Object.entries(phases)) {
    // Asking is switched on just for this phase. It has to stay the last one, because the mode is
    // not set back and the command phase must run without a question.
    if (phase === 'approval') host.changeSettings({ commandPolicyMode: 'standard' });
    // Called before the message is sent, so that the events it waits for cannot slip by.
    const isReached = reached();
    model.expect(answer);
    const run = host.gateway.dispatchTask(phase, 'Begin');
    await isReached;
    await host.gateway.stopTask(phase, { waitForCompletion: true });
    await run;
    assert.deepEqual(transcript(host, phase), ['user: Begin', ...left], phase);
    assert.equal(host.eventsOf(phase, 'error').length, 0, phase);
    assert.equal(host.ledger.listRuns({ sessionId: phase })[0]?.status, 'aborted', phase);
    await assertGoesOn(started, phase);
  }
});

test('a request is kept although its run was stopped before it looked at it', async (t) => {
  const started = await startAgentHost(t);
  const { host } = started;
  const context = { sessionId: SESSION, lockedProfileId: 'profile' };
  // The signal is already aborted when the run begins. The gateway is left out here, since the
  // point is that the agent itself stores and shows the request first.
  await host.agent.run(context, 'Begin', AbortSignal.abort());
  assert.deepEqual(transcript(host), ['user: Begin']);
  assert.equal(host.eventsOf(SESSION, 'user_input')[0]?.content, 'Begin');
  await assertGoesOn(started);
});

test('a request is kept although its run was stopped while it looked at it', async (t) => {
  const started = await startAgentHost(t);
  const { host } = started;
  const memory = Promise.withResolvers<never>();
  const isRead = Promise.withResolvers<void>();
  // The run hangs in its reading of the memory, which gives the test a known moment between taking
  // the request and asking the model.
  const snapshot = t.mock.method(host.services.memoryService, 'getMemorySnapshot', () => {
    isRead.resolve();
    return memory.promise;
  });
  const run = host.gateway.dispatchTask(SESSION, 'Begin');
  await isRead.promise;
  const stopped = host.gateway.stopTask(SESSION, { waitForCompletion: true });
  // The read fails only after the stop was asked for. The run must then end as stopped, with the
  // request stored and shown once.
  memory.reject(new Error('No memory'));
  await Promise.all([stopped, run]);
  // The real memory has to be back before the next message, or that run would meet the same
  // rejected promise.
  snapshot.mock.restore();
  assert.deepEqual(transcript(host), ['user: Begin']);
  assert.equal(host.eventsOf(SESSION, 'user_input').length, 1);
  await assertGoesOn(started);
});

test('a second message takes over from the running one', async (t) => {
  const started = await startAgentHost(t);
  const { host, model, directory } = started;
  const tabIdOrName = await host.openTab(directory);
  for (const startMode of ['normal', 'inserted'] as const) {
    const working = host.nextEvent(startMode, 'command_started');
    model.expect(['First part.', { call: 'exec_command', args: { tabIdOrName, command: 'read -t 1 line' } }]);
    const first = host.gateway.dispatchTask(startMode, 'Do this');
    // The second message must arrive while the command is at work; otherwise the first run could
    // end by itself and there would be nothing to take over.
    await working;
    model.expect('Then that.');
    await host.gateway.dispatchTask(startMode, 'No, that', { startMode });
    await first;
    assert.deepEqual(transcript(host, startMode), [
      'user: Do this',
      'agent: First part. [exec_command]',
      `exec_command: ${STOPPED}`,
      'user: No, that',
      'agent: Then that.',
    ]);
    // Only the second run says "done"; the one that was replaced ends without a word of its own.
    assert.equal(host.eventsOf(startMode, 'done').length, 1);
    await assertGoesOn(started, startMode);
  }
});

test('a tool that ignores the stop does not hold up the next message, nor speak into it', async (t) => {
  const started = await startAgentHost(t);
  const { host, model } = started;
  const isCalled = Promise.withResolvers<void>();
  const handler = () => {
    isCalled.resolve();
    // This promise never settles and the handler takes no notice of a signal, so the run can end
    // only if the agent gives up waiting for the tool.
    return new Promise(() => {});
  };
  host.agent.setPluginTools([{ name: 'stubborn', handler }]);
  model.expect(['One moment.', { call: 'stubborn', args: {} }]);
  const run = host.gateway.dispatchTask(SESSION, 'Begin');
  await isCalled.promise;
  await host.gateway.stopTask(SESSION, { waitForCompletion: true });
  await run;
  assert.deepEqual(transcript(host), [
    'user: Begin',
    'agent: One moment. [stubborn]',
    `stubborn: ${STOPPED}`,
  ]);
  await assertGoesOn(started);
});

test('after a crash the next run finds what the last one had done, and that it was cut off', async (t) => {
  const directory = temporaryDirectory(t);
  const model = await startScriptedModel();
  t.after(() => model.close());
  const { baseUrl, apiKey } = model;
  // The first host lives in a process of its own, so that it can be killed without any chance to
  // tidy up. Its `restart` tool never returns and prints "restarting" as the sign that the call is
  // under way, after `check` has already finished.
  const program = `
    import { AgentHost } from '@tovrel/testing/agentHost.ts';
    const { agent, gateway } = new AgentHost(${JSON.stringify({ directory, baseUrl, apiKey })});
    const restart = () => new Promise(() => {
      setInterval(() => {}, 1000);
      setImmediate(() => process.stdout.write('restarting'));
    });
    agent.setPluginTools([{ name: 'check', handler: () => 'one host is left' }, { name: 'restart', handler: restart }]);
    await gateway.dispatchTask('${SESSION}', 'Deploy everything');`;
  model.expect([{ call: 'check', args: {} }]).expect(['Restarting.', { call: 'restart', args: {} }]);
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    cwd: import.meta.dirname,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The host's own log comes first.
  for await (const output of child.stdout) if (String(output).includes('restarting')) break;
  // SIGKILL cannot be caught, so what the next host finds is what was on disk by then. Waiting for
  // the exit keeps two hosts from using the directory at once.
  child.kill('SIGKILL');
  await once(child, 'exit');

  const restarted = await startAgentHost(t, { directory });
  // The result of the lost call is taken off the end and matched by its beginning; the rest is
  // compared exactly.
  const [lostResult] = transcript(restarted.host).splice(-1);
  assert.match(lostResult!, /^restart: The application ended before this call did/);
  assert.equal(restarted.host.uiHistory.getMessages(SESSION)[0]?.content, 'Deploy everything');
  assert.deepEqual(transcript(restarted.host).slice(0, -1), [
    'user: Deploy everything',
    'agent:  [check]',
    'check: one host is left',
    'agent: Restarting. [restart]',
  ]);
  // Two messages are sent, because the notice of the interruption belongs in the first request
  // after the crash and must be gone from the second.
  await assertGoesOn(restarted);
  await assertGoesOn(restarted);
  const notices = restarted.model.mainRequests.map(({ body }) =>
    body.messages.map(({ content }) => String(content)).filter((text) => text.startsWith('[INTERRUPTION')),
  );
  assert.equal(notices[0]?.length, 1);
  assert.match(notices[0][0]!, /began with: "Deploy everything"/);
  assert.deepEqual(notices[1], []);
});

test('the agent works while nothing can be stored, and the conversation is stored once that is possible', async (t) => {
  const started = await startAgentHost(t);
  const { host, model, directory } = started;
  model.expect('Before.');
  await host.gateway.dispatchTask(SESSION, 'One');
  const database = openSqliteDatabase(join(directory, HISTORY_SQLITE_FILE_NAME));
  t.after(() => database.close());
  // Four tables times three kinds of change make twelve triggers. Each refuses its write with the
  // message of a full disk, while reading still works.
  const triggers = ['history_meta', 'chat_sessions', 'chat_session_messages', 'ui_sessions'].flatMap(
    (table) =>
      ['INSERT', 'UPDATE', 'DELETE'].map((change) => ({ name: `full_${table}_${change}`, change, table })),
  );
  for (const { name, change, table } of triggers) {
    const refusal = `SELECT RAISE(FAIL, 'database or disk is full')`;
    database.exec(`CREATE TRIGGER ${name} BEFORE ${change} ON ${table} BEGIN ${refusal}; END`);
  }
  const warnings = t.mock.method(console, 'warn', () => {});
  t.mock.method(console, 'error', () => {});
  host.agent.setPluginTools([{ name: 'check', handler: () => 'logs fill it' }]);
  model.expect([{ call: 'check', args: {} }]).expect('Delete the logs.');
  await host.gateway.dispatchTask(SESSION, 'Why is the disk full?');
  // The trouble has to be reported, but the run must reach its answer all the same.
  assert.ok(warnings.mock.callCount() > 0);
  assert.equal(host.eventsOf(SESSION, 'say').at(-1)?.content, 'Delete the logs.');
  assert.match(
    host.eventsOf(SESSION, 'error')[0]!.message,
    /^The conversation could not be stored: .* is full/,
  );
  const lastId = [...host.chatHistory.loadSession(SESSION)!.messages.keys()].at(-1)!;
  // Unlike a run, a rollback that cannot be stored has to fail openly, so that the caller does not
  // take it for done.
  await assert.rejects(host.gateway.rollbackSessionToMessage(SESSION, lastId), /is full/);

  for (const { name } of triggers) database.exec(`DROP TRIGGER ${name}`);
  // The next run is the first that can write again. The export afterwards must hold the messages
  // from before, during and after the full disk, in that order.
  await assertGoesOn(started);
  const stored = host.chatHistory.exportSession(SESSION);
  assert.match(JSON.stringify(stored), /Before.*logs fill it.*Delete the logs.*I go on/);
});

test('the end of a background command reaches the model before the run ends', async (t) => {
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(directory);
  // With "nowait" the call returns at once, and `read` goes on waiting in the tab for a line.
  const args = { tabIdOrName, command: 'read -t 60 line', waitMode: 'nowait' };
  model.expect([{ call: 'exec_command', args }]);
  model.expect('It runs.');
  // The guard sends the model back to the command, which ends while the model thinks.
  const thinking = new Pause();
  model.expect([thinking, 'Still running.']);
  // This answer is given only to a request whose last message carries the notification, so the
  // test fails if the end of the command does not reach the model.
  model.expect('It has ended.', {
    when: ({ messages }) => JSON.stringify(messages.at(-1)).includes('AGENT_NOTIFICATION'),
  });
  const run = host.gateway.dispatchTask(SESSION, 'Start it');
  await thinking.reached;
  const lastRequest = String(model.mainRequests.at(-1)!.body.messages.at(-1)!.content);
  assert.match(lastRequest, /^AGENT_CONTINUE_INSTRUCTION:/);
  // The typed line lets `read` finish. The model is held until the task no longer counts as
  // running, so the command surely ends while the answer is being thought out.
  host.terminalService.write(tabIdOrName, 'x\r');
  while (host.terminalService.getCommandTasks(tabIdOrName)[0]?.status === 'running') await setImmediate();
  thinking.release();
  await run;
  assert.equal(transcript(host).at(-1), 'agent: It has ended.');
  assertWhole(host);
  // Answers that did not end the run have left the chat view.
  const shown = host.uiHistory
    .getMessages(SESSION)
    .filter(({ role, type }) => role === 'assistant' && type === 'text');
  assert.deepEqual(
    shown.map(({ content }) => content),
    ['It has ended.'],
  );
});

test('the agent edits no other block than the one that it has read', async (t) => {
  const { host, model } = await startAgentHost(t);
  const home = temporaryDirectory(t);
  const tabIdOrName = await host.openTab(home);
  const file = join(home, 'hosts.conf');
  // Both blocks differ only in the name of the host; the port and user lines are the same, which
  // tempts a loose search to settle on the wrong one.
  const block = (name: string) => `host ${name}\n  port 22\n  user admin\n`;
  writeFileSync(file, block('web') + block('db'));
  model.expect([{ call: 'read_file', args: { tabIdOrName, filePath: file } }]).expect('Well.');
  await host.gateway.dispatchTask('chat', 'Look');
  // The block for "web" vanishes between reading and editing, so the old text of the edit no
  // longer occurs in the file.
  writeFileSync(file, block('db'));
  const newString = block('web').replace('22', '2222');
  const args = { tabIdOrName, filePath: file, oldString: block('web'), newString };
  model.expect([{ call: 'edit_file', args }]).expect('It is gone.');
  await host.gateway.dispatchTask('chat', 'Change the port of web');
  // Had the edit settled for similar lines, "db" would now have port 2222. The file must be
  // exactly as the test left it.
  assert.equal(readFileSync(file, 'utf8'), block('db'));
});
