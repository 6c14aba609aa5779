import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import {
  AGENT_RUN_LEDGER_FILE_NAME,
  AgentRunLedger,
} from '@tovrel/backend/services/history/agentRunLedger.ts';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { GatewaySessionSnapshot, UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { HistorySearchResult } from '@tovrel/shared/chat/historySearch.ts';
import type { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { type AnswerPart, Pause, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { startServer } from '@tovrel/testing/startServer.ts';

const sessionId = 'chat';
const terminalId = 'local-main';

async function startModel(t: TestContext) {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const env = {
    KORBACKEND_MODEL: 'm',
    KORBACKEND_API_KEY: model.apiKey,
    KORBACKEND_BASE_URL: model.baseUrl,
  };
  return { model, env };
}

type EventPush = { sessionId: string; payload: AgentEvent } | undefined;

/** The next event of the type, from the client's last frame on. */
async function nextEvent<Type extends AgentEvent['type']>(client: GatewayClient, type: Type) {
  const seen = new Set(client.pushes.map(({ payload }) => payload));
  const push = await client.push<EventPush>((event) => !seen.has(event) && event?.payload?.type === type);
  return push?.payload as Extract<AgentEvent, { type: Type }>;
}

interface TerminalOutput {
  terminalId: string;
  data: string;
  offset: number;
}

const printed = (client: GatewayClient, text: string) =>
  client.push<TerminalOutput | undefined>((output) => output?.data?.includes?.(text) ?? false);

async function readConversation(client: GatewayClient, id = sessionId) {
  const { session } = await client.call<{ session: GatewaySessionSnapshot }>('session:get', {
    sessionId: id,
  });
  const spoken = session.messages.filter(({ type }) => type === 'text');
  return { session, spoken, lines: spoken.map(({ role, content }: UiMessage) => `${role}: ${content}`) };
}

test('two clients live through a conversation: a command, a refusal, a stop, a branch and a way back', async (t) => {
  const { model, env } = await startModel(t);
  const server = await startServer(t, { env });
  const client = await server.connect();
  const colleague = await server.connect();
  await client.call('settings:set', {
    settings: { commandPolicyMode: 'standard', experimental: { taskFinishGuardEnabled: false } },
  });
  const runCommand = (command: string): AnswerPart[] => [
    { call: 'exec_command', args: { tabIdOrName: terminalId, command } },
  ];
  const send = (userInput: string) => client.call('agent:startTask', { sessionId, userInput });

  model.expect(runCommand('echo sum=$((40+2))')).expect('It is 42.');
  const asked = nextEvent(colleague, 'command_ask');
  const finished = nextEvent(client, 'command_finished');
  const firstTask = send('Add');
  await colleague.call('agent:replyCommandApproval', {
    approvalId: (await asked).approvalId,
    decision: 'allow',
  });
  assert.match((await finished).outputDelta, /sum=42/);
  assert.deepEqual(await firstTask, { ok: true });

  model.expect(runCommand('rm -rf /tmp/x')).expect('Then not.');
  const askedAgain = nextEvent(client, 'command_ask');
  const secondTask = send('Delete');
  await client.call('agent:replyCommandApproval', {
    approvalId: (await askedAgain).approvalId,
    decision: 'deny',
  });
  await secondTask;

  model.expect(['Once upon', new Pause(), ' a time']).expect('Short.');
  const beginning = nextEvent(client, 'say');
  const storyTask = send('Tell a story');
  await beginning;
  await colleague.call('agent:stopTask', { sessionId });
  await send('Be short');
  await storyTask;

  // A client that comes back reads on from the last offset that it saw.
  await client.call('terminal:write', { terminalId, data: 'echo before-$((1 + 1))\n' });
  const { offset } = (await printed(client, 'before-2')) as TerminalOutput;
  await client.close();
  await colleague.call('terminal:write', { terminalId, data: 'echo meanwhile-$((1 + 1))\n' });
  await printed(colleague, 'meanwhile-2');
  const returned = await server.connect();
  const missed = await returned.call<TerminalOutput>('terminal:getBufferDelta', {
    terminalId,
    fromOffset: offset,
  });
  assert.match(missed.data, /meanwhile-2/);
  assert.doesNotMatch(missed.data, /before-2/);

  const { session, spoken, lines } = await readConversation(returned);
  assert.equal(session.isBusy, false);
  assert.deepEqual(lines, [
    'user: Add',
    'assistant: It is 42.',
    'user: Delete',
    'assistant: Then not.',
    'user: Tell a story',
    'assistant: Once upon',
    'user: Be short',
    'assistant: Short.',
  ]);
  const found = await returned.call<HistorySearchResult>('history:search', { query: 'once UPON' });
  assert.deepEqual(
    found.sessions.map((hit) => hit.sessionTitle),
    ['Add'],
  );
  const branch = await returned.call<{ ok: boolean; sessionId: string }>('agent:branchFromMessage', {
    sessionId,
    messageId: spoken[3]?.backendMessageId,
  });
  const rollback = await returned.call<{ ok: boolean }>('agent:rollbackToMessage', {
    sessionId,
    messageId: spoken[2]?.backendMessageId,
  });
  assert.deepEqual([branch.ok, rollback.ok], [true, true]);
  assert.equal((await readConversation(returned, branch.sessionId)).lines.at(-1), 'assistant: Then not.');
  assert.equal((await readConversation(returned)).lines.at(-1), 'assistant: It is 42.');

  await returned.call('agent:deleteChatSessions', { sessionIds: [sessionId, branch.sessionId] });
  assert.deepEqual(await returned.call('session:list'), { sessions: [] });
  assert.equal(await server.stop(), 0);
});

test('a stop saves the run in progress, and a killed server restores its tabs', async (t) => {
  const { model, env } = await startModel(t);
  const server = await startServer(t, { env });
  const client = await server.connect();
  model.expect(['Once upon', new Pause(), ' a time']);
  const beginning = nextEvent(client, 'say');
  await client.call('agent:startTaskAsync', { sessionId, userInput: 'Tell a story' });
  await beginning;
  assert.equal(await server.stop('SIGINT'), 0);
  const { dataDir } = server;
  assert.deepEqual(
    readdirSync(dataDir).filter((name) => name.endsWith('-wal')),
    [],
  );

  const ledger = new AgentRunLedger({ filePath: join(dataDir, AGENT_RUN_LEDGER_FILE_NAME) });
  t.after(() => ledger.close());
  ledger.startRun({ runId: 'before the clock was set back', sessionId, startedAt: Date.now() + 3_600_000 });
  const second = await startServer(t, { dataDir, env });
  assert.deepEqual(ledger.listRuns({ status: 'running' }), []);
  const returned = await second.connect();
  const { session, lines } = await readConversation(returned);
  assert.deepEqual(lines, ['user: Tell a story', 'assistant: Once upon']);
  const ends = session.messages.filter(({ content }) => /^The program ended while/.test(content));
  assert.equal(ends.length, 2, 'of the run that was stopped, and of the one that nobody had stopped');
  const { id } = await returned.call<{ id: string }>('terminal:createTab', {
    config: { shell: '/bin/bash' },
  });
  // The list of tabs is written a moment after the change.
  const tabList = join(dataDir, 'terminal-tabs-state.json');
  while (!existsSync(tabList) || !readFileSync(tabList, 'utf8').includes(id)) await setImmediate();
  assert.equal(await second.stop('SIGKILL'), null);

  const third = await startServer(t, { dataDir, env });
  const { terminals } = await (await third.connect()).call<{ terminals: { id: string }[] }>('terminal:list');
  assert.deepEqual(
    terminals.map((tab) => tab.id),
    [terminalId, id],
  );
  await third.stop();
});

test('no tab gets the id of one from before a restart, into which a client may still type', async (t) => {
  const openTab = async (client: GatewayClient) =>
    (await client.call<{ id: string }>('terminal:createTab', { config: {} })).id;
  const first = await startServer(t);
  const before = await openTab(await first.connect());
  await first.stop();
  const second = await startServer(t, { dataDir: first.dataDir });
  assert.notEqual(await openTab(await second.connect()), before);
});
