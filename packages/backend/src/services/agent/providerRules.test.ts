/*
 * Plays whole chats against scripted providers that refuse requests breaking their rules, and
 * checks that the agent adapts and remembers what it learnt. A `Provider` has a `refuse` function
 * that sees the body and path of a request and returns a refusal or undefined; several tests wrap
 * an existing one to add a rule. The checks then look at the chat's events, the stored answers,
 * the number of refusals and the bodies of the requests sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { deepSeek } from '@tovrel/testing/model/providers/deepSeek.ts';
import { cerebras, together } from '@tovrel/testing/model/providers/hosts.ts';
import { mistral } from '@tovrel/testing/model/providers/mistral.ts';
import { openAi } from '@tovrel/testing/model/providers/openAi.ts';
import { geminiByOpenRouter, kimi, kimiByOpenRouter } from '@tovrel/testing/model/providers/openRouter.ts';
import { type Provider, refuse } from '@tovrel/testing/model/providers/Provider.ts';
import { type AnswerPart, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';

/**
 * The number is the exact count of refusals that the whole chat below may cause, so both more and
 * fewer fail the test.
 */
const PROVIDERS: Record<string, [provider: Provider, refusals: number]> = {
  OpenAI: [openAi, 2],
  'Gemini by OpenRouter': [geminiByOpenRouter, 1],
  Kimi: [kimi, 2],
  'Kimi by OpenRouter': [kimiByOpenRouter, 1],
  DeepSeek: [deepSeek, 1],
  Mistral: [mistral, 2],
  Cerebras: [cerebras, 0],
  Together: [together, 0],
};

for (const [name, [provider, refusals]] of Object.entries(PROVIDERS)) {
  test(`a chat with ${name} goes on after commands, a stop, and a change of the model there and back`, async (t) => {
    // A second scripted server plays the other model, so its answers have to be queued on it and
    // not on `model`.
    const stranger = await startScriptedModel();
    t.after(() => stranger.close());
    const { host, model, directory } = await startAgentHost(t, {
      model: { provider },
      models: { other: { baseUrl: stranger.baseUrl, apiKey: stranger.apiKey } },
    });
    const tabIdOrName = await host.openTab(directory);
    // An answer with a thought, a text and a command that runs in the opened tab.
    const run = (command: string): AnswerPart[] => [
      { reasoning: 'I look. ' },
      'Let me see. ',
      { call: 'exec_command', args: { tabIdOrName, command } },
    ];
    // Queues the answers before it sends the text, and checks after each turn that the chat has
    // had no error so far.
    const say = async (text: string, ...answers: AnswerPart[][]) => {
      for (const answer of answers) model.expect(answer);
      await host.gateway.dispatchTask('chat', text);
      assert.deepEqual(host.eventsOf('chat', 'error'), []);
    };
    const useModel = (globalModelId: string) =>
      host.changeSettings({ models: { profiles: [{ id: 'profile', name: 'Profile', globalModelId }] } });

    await say('Look', run('echo one'), run('echo two'), [{ reasoning: 'Fine. ' }, 'Both are fine.']);
    await say('Sure?', ['Yes.']);

    // Listens before the task starts, so the event cannot be missed. The task itself is not
    // awaited yet, because the stop has to come while the command still sleeps.
    const started = host.nextEvent('chat', 'command_started');
    const stopped = say('Wait', run('sleep 60'));
    await started;
    await host.gateway.stopTask('chat', { waitForCompletion: true });
    await stopped;
    await say('Go on', run('echo three'), ['Done.']);

    useModel('other');
    // Queued by hand, because `say` hands its answers to the main model. That is why the next call
    // has none.
    stranger.expect(run('echo four')).expect('Four.');
    await say('And you?');
    useModel('main');
    await say('Back to you', run('echo five'), ['Five.']);

    assert.equal(model.refusals.length, refusals, model.refusals.join('\n'));
    // Providers differ in the field they use for reasoning, so either one counts. Six are
    // expected: the calls for one, two, sleep, three and five, and "Fine. ". The thought with
    // "echo four" belongs to the other model and would make it seven.
    const thoughts = model.mainRequests
      .at(-1)!
      .body.messages.map(
        ({ reasoning, reasoning_content }) => String(reasoning ?? reasoning_content ?? '').trim() !== '',
      );
    // Its own come back, and not the other model's.
    if (provider !== mistral) assert.equal(thoughts.filter(Boolean).length, 6);
  });
}

test('a gateway that knows only the older interface has the model answer without thoughts', async (t) => {
  const gateway: Provider = {
    ...openAi,
    // The newer path does not exist here, while the older one still follows all the rules of
    // `openAi`.
    refuse: (body, path) =>
      path.endsWith('/responses') ? refuse('Not Found', { status: 404 }) : openAi.refuse(body, path),
  };
  const { host, model } = await startAgentHost(t, { model: { provider: gateway } });
  model.expect('Hello.').expect('Yes.');
  await host.gateway.dispatchTask('chat', 'Hello?');
  // Counted after the first question, so that the second can be shown to add none.
  const refusals = model.refusals.length;
  await host.gateway.dispatchTask('chat', 'Are you there?');
  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  assert.equal(model.mainRequests.at(-1)?.body.reasoning_effort, 'none');
  assert.equal(model.refusals.length, refusals, 'it is refused once');
});

test('a model that only the newer interface knows is asked by it, as is one at that address', async (t) => {
  // The first three messages come from the plain address. The last one goes with an address that
  // already ends in the newer path.
  const refusals: [message: string, path?: string][] = [
    ['This model is only supported in v1/responses and not in v1/chat/completions.'],
    ['This is not a chat model and thus not supported in the v1/chat/completions endpoint.'],
    ['The chatCompletion operation does not work with the specified model, gpt.'],
    ['Resource not found', '/responses'],
  ];
  for (const [message, path = ''] of refusals) {
    const provider: Provider = {
      ...openAi,
      // The reverse of the gateway above: here anything but the newer path gets a 404 with the
      // message of the case.
      refuse: (body, asked) =>
        asked.endsWith('/responses') ? openAi.refuse(body, asked) : refuse(message, { status: 404 }),
    };
    const { host, model } = await startAgentHost(t, { model: { provider } });
    const [main] = host.settingsService.getSettings().models.items;
    // The other address was tried first.
    if (path) await host.gateway.dispatchTask('earlier', 'Hello?');
    // Keeps the model's other settings and changes just its address, so what was learnt at the
    // earlier address must not stand in the way.
    host.changeSettings({ models: { items: [{ ...main!, baseUrl: model.baseUrl + path }] } });
    model.expect('Hello.');
    await host.gateway.dispatchTask('chat', 'Hello?');
    assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Hello.', message);
  }
});

test('a model thinks also at an address that Azure shows for its deployment', async (t) => {
  const { host, model } = await startAgentHost(t, { model: { provider: openAi } });
  const [main] = host.settingsService.getSettings().models.items;
  // The deployment's name is encoded in the path. It has to arrive decoded, as "my gpt", in the
  // `model` field checked below.
  const baseUrl = new URL(
    '/openai/deployments/my%20gpt/chat/completions?api-version=2025-04-01',
    model.baseUrl,
  ).href;
  host.changeSettings({ models: { items: [{ ...main!, baseUrl }] } });
  model.expect('Hello.');
  await host.gateway.dispatchTask('chat', 'Hello?');
  assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Hello.');
  const { body } = model.mainRequests.at(-1)!;
  // An undefined effort means that thinking was not switched off, unlike the 'none' sent to the
  // older interface above.
  assert.deepEqual([body.model, body.reasoning_effort], ['my gpt', undefined]);
});

test('a model thinks again after an account that was closed for a while', async (t) => {
  let isClosed = true;
  const provider: Provider = {
    ...openAi,
    // The provider's own rules come first, so the account's refusal meets just those requests that
    // are otherwise in order. The flag is read at each request, which lets the test reopen the
    // account between two questions.
    refuse: (body, path) =>
      openAi.refuse(body, path) ??
      (isClosed ? refuse('Your account is not active.', { status: 403 }) : undefined),
  };
  const { host, model } = await startAgentHost(t, { model: { provider } });
  await host.gateway.dispatchTask('chat', 'Hello?');
  assert.match(host.eventsOf('chat', 'error')[0]!.message, /account is not active/);
  isClosed = false;
  model.expect('Yes.');
  await host.gateway.dispatchTask('chat', 'Are you there?');
  assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Yes.');
  // The refusals of the closed account must not be remembered as a reason to ask this model
  // without thoughts.
  assert.equal(model.mainRequests.at(-1)?.body.reasoning_effort, undefined);
});

test('a model that has thought for its whole answer gets more room, and has it from then on', async (t) => {
  const provider: Provider = {
    ...together,
    // A request without `max_tokens` passes, since Number(undefined) is NaN and no comparison with
    // it holds.
    refuse: ({ max_tokens }) =>
      Number(max_tokens) > 20_000 ? refuse('`max_tokens` must be at most 20000') : undefined,
  };
  const { host, model } = await startAgentHost(t, { model: { provider } });
  const thought = { reasoning: 'Hm. '.repeat(3000) };
  model.expect([thought, 'Hello.']).expect([thought, 'Yes.']);
  await host.gateway.dispatchTask('chat', 'Hello?');
  await host.gateway.dispatchTask('chat', 'Are you there?');
  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  // Two questions make three requests: the first runs out of room and is repeated with 16,000, and
  // the second starts with that at once.
  assert.deepEqual(
    model.mainRequests.map(({ body }) => body.max_tokens),
    [undefined, 16_000, 16_000],
  );
  // This thought has 68,000 characters where the earlier ones had 12,000. It does not fit into the
  // raised room either, so the text behind it is never reached and the task ends in an error.
  model.expect([{ reasoning: 'Hm. '.repeat(17_000) }, 'Never.']);
  await host.gateway.dispatchTask('chat', 'Think hard');
  assert.match(host.eventsOf('chat', 'error')[0]!.message, /finish_reason=length/);
});

test('a model that falls silent over a result is asked once more', async (t) => {
  const { host, model } = await startAgentHost(t);
  const look: AnswerPart[] = [{ call: 'read_terminal_tab', args: { tabIdOrName: 'a' } }];
  // One empty answer after a tool result is followed by another request, and the user sees no
  // error.
  model.expect(look).expect('').expect('Nothing there.');
  await host.gateway.dispatchTask('chat', 'Look');
  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  // Two empty answers in a row end the task, so the repeat happens once and not without end.
  model.expect(look).expect('').expect('');
  await host.gateway.dispatchTask('chat', 'Again');
  assert.match(host.eventsOf('chat', 'error')[0]!.message, /empty unusable response/);
});

test('the chat waits while a server loads the model, and says so once', async (t) => {
  const { host, model } = await startAgentHost(t);
  const loading: AnswerPart[] = [{ status: 503, error: { message: 'Loading model', code: 503 } }];
  for (let question = 0; question < 5; question++) model.expect(loading);
  model.expect('Hello.');
  // Only setTimeout is mocked, and after the host has started. setImmediate stays real, as the
  // loop below needs it to let the run proceed.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const run = host.gateway.dispatchTask('chat', 'Hello?');
  // Each round first lets pending work go on, so that the run can set its next timer, and then
  // moves the clock by a second. The waits pass without real time.
  while (host.eventsOf('chat', 'done').length === 0) {
    await nextTurn();
    t.mock.timers.tick(1000);
  }
  t.mock.timers.reset();
  await run;
  // Five refusals lead to a single alert, so the wait does not flood the chat.
  assert.deepEqual(
    host.eventsOf('chat', 'alert').map(({ message }) => message),
    ['The server still loads the model. The chat waits for it until you press Stop.'],
  );
});
