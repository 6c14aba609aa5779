import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentEvent } from '@tovrel/shared/agentEvents.ts';
import type { UiMessage } from '@tovrel/shared/chatView.ts';
import { type AnswerPart, Pause, startScriptedModel } from '@tovrel/testing/scriptedModel.ts';
import type { GatewaySessionSnapshot } from './sessionSummaries.ts';
import { type GatewayClient, startGateway } from './startGateway.fixture.ts';

const sessionId = 'chat';

type EventPush = { sessionId: string; payload: AgentEvent } | undefined;

/** The next event of the type in the session, from the client's last frame on. */
async function nextEvent<Type extends AgentEvent['type']>(client: GatewayClient, type: Type) {
  const seen = new Set(client.pushes.map(({ payload }) => payload));
  const push = await client.push<EventPush>((event) => !seen.has(event) && event?.payload?.type === type);
  return push?.payload as Extract<AgentEvent, { type: Type }>;
}

const wasSaid = ({ type }: UiMessage) => type === 'text';
const asLine = ({ role, content }: UiMessage) => `${role}: ${content}`;

test('two clients live through a conversation: a command, a refusal, a stop, a branch and a way back', {
  timeout: 120_000,
}, async (t) => {
  const { connect, settingsService, agentService } = await startGateway(t);
  const model = await startScriptedModel();
  t.after(() => model.close());
  settingsService.setSettings({
    commandPolicyMode: 'standard',
    experimental: { taskFinishGuardEnabled: false },
    models: {
      items: [
        {
          id: 'm',
          name: 'm',
          model: 'm',
          apiKey: model.apiKey,
          baseUrl: model.baseUrl,
          maxTokens: 100_000,
          structuredOutputMode: 'off',
          supportsStructuredOutput: false,
          supportsObjectToolChoice: false,
        },
      ],
      profiles: [{ id: 'p', name: 'p', globalModelId: 'm' }],
      activeProfileId: 'p',
    },
  });
  agentService.updateSettings(settingsService.getSettings());

  const client = await connect();
  const colleague = await connect();
  const { id: tabIdOrName } = await client.call<{ id: string }>('terminal:createTab', { config: {} });
  const runCommand = (command: string): AnswerPart[] => [
    { call: 'exec_command', args: { tabIdOrName, command } },
  ];
  const send = (userInput: string) => client.call('agent:startTask', { sessionId, userInput });

  model.expect(runCommand('echo sum=$((40+2))')).expect('It is 42.');
  const asked = nextEvent(colleague, 'command_ask');
  const finished = nextEvent(client, 'command_finished');
  const firstTask = send('Add');
  const { approvalId } = await asked;
  await colleague.call('agent:replyCommandApproval', { approvalId, decision: 'allow' });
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

  // A client that comes back has missed the pushes and reads the rest from where it was.
  await client.close();
  const returned = await connect();
  const { session } = await returned.call<{ session: GatewaySessionSnapshot }>('session:get', { sessionId });
  assert.equal(session.isBusy, false);
  const spoken = session.messages.filter(wasSaid);
  assert.deepEqual(spoken.map(asLine), [
    'user: Add',
    'assistant: It is 42.',
    'user: Delete',
    'assistant: Then not.',
    'user: Tell a story',
    'assistant: Once upon',
    'user: Be short',
    'assistant: Short.',
  ]);
  const output = await returned.call<{ data: string }>('terminal:getBufferDelta', {
    terminalId: tabIdOrName,
    fromOffset: 0,
  });
  assert.match(output.data, /sum=42/);
  assert.doesNotMatch(output.data, /rm -rf/);

  const messageId = spoken[3]?.backendMessageId;
  const branch = await returned.call<{ ok: boolean; sessionId: string }>('agent:branchFromMessage', {
    sessionId,
    messageId,
  });
  assert.equal(branch.ok, true);
  const rollback = await returned.call<{ ok: boolean }>('agent:rollbackToMessage', {
    sessionId,
    messageId: spoken[2]?.backendMessageId,
  });
  assert.equal(rollback.ok, true);
  const lastLine = async (id: string) => {
    const messages = await returned.call<UiMessage[]>('agent:getUiMessages', { id });
    return messages.filter(wasSaid).map(asLine).at(-1);
  };
  assert.equal(await lastLine(branch.sessionId), 'assistant: Then not.');
  assert.equal(await lastLine(sessionId), 'assistant: It is 42.');

  await returned.call('agent:deleteChatSessions', { sessionIds: [sessionId, branch.sessionId] });
  assert.deepEqual(await returned.call('session:list'), { sessions: [] });
  await Promise.all([returned.close(), colleague.close()]);
});
