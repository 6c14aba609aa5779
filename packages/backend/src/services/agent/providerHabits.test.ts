/*
 * Runs the agent against a scripted model that imitates the odd answers, refusals and limits of
 * model providers. A test queues answers with `model.expect`, sends a task through the gateway,
 * and then compares what was stored, shown to the user and sent to the model. Answers must be
 * queued before the task that uses them. Where several cases share a host, the chat id keeps their
 * histories apart, and some scripts are also bound to a session. Entries with a `when` condition
 * stand for limits that depend on the request itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import type { ModelRequestBody } from '@tovrel/testing/model/modelRequestRules.ts';
import type { AnswerPart, ScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';

/**
 * Each wording becomes a case of the first test, sent with status 400. The ones that contain
 * 30720, 32768 or 8000 take a different path there, see `namesSmallWindow`.
 */
const FULL_CONTEXTS = [
  'The input token count (131000) exceeds the maximum number of tokens allowed',
  'prompt is too long: 209000 tokens > 200000 maximum',
  'input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000',
  "This model's maximum prompt length is 131072 but the request contains 537812 tokens.",
  'Input is too long for requested model.',
  'Range of input length should be [1, 30720]',
  'Your request exceeded model token limit: 262144 (requested: 270000)',
  'Please reduce the length of the messages or completion.',
  'Prompt exceeds max length',
  'tokens in request more than max tokens allowed',
  'Prompt too long',
  'The input must have less than 32768 tokens',
  'Request body too large for this model. Max size: 8000 tokens.',
];
const settings = { experimental: { taskFinishGuardEnabled: false } };
/** Has the model refuse what is longer than it says, whatever the settings say. */
function limitContext(model: ScriptedModel, characters: number): void {
  // The numbers in this message stay the same whatever `characters` is, so the limit that is
  // enforced differs from the one that is named.
  const error = { message: 'prompt is too long: 209000 tokens > 200000 maximum' };
  // Measures the serialized messages in characters, not tokens, and leaves the tool definitions
  // out.
  const when = ({ messages }: ModelRequestBody) => JSON.stringify(messages).length > characters;
  for (let refusal = 0; refusal < 20; refusal++) model.expect([{ status: 400, error }], { when });
}
/**
 * Wraps a raw piece of a tool call, so that a case can leave out or repeat its index, id or name.
 */
const fragment = (call: object): AnswerPart => ({ delta: { tool_calls: [call] } });
/**
 * The blank line at the end closes the event. Cases that stop before it imitate a stream that
 * breaks off.
 */
const event = (choice: object) => `data: ${JSON.stringify({ choices: [choice] })}\n\n`;

// The cases share one host and run at the same time, so each needs its own chat id and its own
// scripted session.
test('an answer counts only when its stream has ended well', { concurrency: true }, async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // The shape of an answer that was not streamed: it has a `message` where a stream has a `delta`.
  // It is sent with indentation, so it spans several lines.
  const completion = {
    choices: [{ message: { role: 'assistant', content: 'Whole.' }, finish_reason: 'stop' }],
  };
  // The outcome 'retried' means that the first answer is dropped and asked for again, 'taken' that
  // it counts as it is, and a pattern that the run fails with such a message.
  const cases: Record<string, [parts: AnswerPart[], outcome: 'retried' | 'taken' | RegExp]> = {
    'finish reason error': [['Run rm -rf /var', { finish: 'error' }], 'retried'],
    'error in the choice': [
      ['Run rm', { endWith: event({ delta: {}, finish_reason: 'stop', error: { message: 'oops' } }) }],
      'retried',
    ],
    'out of resources': [['Run rm', { finish: 'insufficient_system_resource' }], 'retried'],
    'error line': [['Run rm', { endWith: 'error: {"code":500,"message":"oops"}\n\n' }], 'retried'],
    'no end at all': [['Run rm', { endWith: '' }], 'retried'],
    'an end within an event': [['Run rm', { endWith: 'data: {"choices":[{"del' }], 'retried'],
    'an end within a document': [[{ endWith: '{"choices":[{"mess' }], 'retried'],
    'an end within DONE': [
      ['Whole.', { frame: { choices: [{ delta: {}, finish_reason: 'stop' }] } }, { endWith: 'data: [DO' }],
      'taken',
    ],
    'finish reason alone': [['Whole.', { endWith: event({ delta: {}, finish_reason: 'stop' }) }], 'taken'],
    'a connection that breaks behind the finish reason': [
      ['Whole.', { frame: { choices: [{ delta: {}, finish_reason: 'stop' }] } }, { cut: true }],
      'taken',
    ],
    'a refusal': [[{ delta: { content: null, refusal: 'Whole.' } }], 'taken'],
    'DONE alone': [['Whole.', { finish: null }], 'taken'],
    'empty data line': [
      ['Who', { endWith: `data:\r\n\r\n${event({ delta: { content: 'le.' } })}data: [DONE]` }],
      'taken',
    ],
    'completion for a stream': [[{ endWith: JSON.stringify(completion, null, 2) }], 'taken'],
    'error document': [
      [{ endWith: '{"error":{"code":402,"message":"Insufficient credits"}}' }],
      /^402 Insufficient credits/,
    ],
    'too long': [
      [
        {
          endWith:
            'error: {"code":400,"message":"request (14290 tokens) exceeds the available context size"}\n\n',
        },
      ],
      /exceeds the available context size \(set "maxTokens" of "main"/,
    ],
    'too fast': [
      [{ status: 429, error: { message: 'Too many tokens, please wait' } }],
      /^429 Too many tokens, please wait$/,
    ],
    'a web page': [
      [{ status: 200, page: '<!doctype html>\n<title>Models</title>\n' }],
      /answered with a web page\. Check the address/,
    ],
    'a web page for an error': [
      [{ status: 403, page: '<html>\n<head><title>Access denied</title></head>\nin 503 words</html>' }],
      /^403 Access denied$/,
    ],
    'the page of a busy proxy': [
      [{ status: 502, page: '<html><title>502 Bad Gateway</title>Unsupported</html>' }],
      'retried',
    ],
    'a call without name and arguments': [
      [fragment({ index: 0, id: 'x', function: { name: '', arguments: '' } })],
      /empty unusable response/,
    ],
    'only a thought': [['<think>hm hm', { finish: 'content_filter' }], /empty unusable response/],
  };
  // The message serves as the name of its case too, and so as chat id and as part of the scripted
  // session.
  for (const message of FULL_CONTEXTS) {
    // Either hint will do: the setting to change, or the size of the window when the message gives
    // one, as in "Max size: 8000 tokens".
    cases[message] = [
      [{ status: 400, error: { message } }],
      /\(set "maxTokens" of "main"|window of 8,000 tokens/,
    ];
  }
  /** Asked again with fewer tools, and refused again. */
  const namesSmallWindow = (name: string) => /30720|32768|8000/.test(name);
  // All subtests are started at once and awaited together, because the parent test must not end
  // before them.
  await Promise.all(
    Object.entries(cases).map(([name, [parts, outcome]]) =>
      t.test(name, async () => {
        // The brackets keep one session from being contained in another: "a web page" is the start
        // of "a web page for an error", but "(a web page)" is not part of "(a web page for an
        // error)".
        const session = `(${name})`;
        model.expect(parts, { session });
        // The second answer is whole, so text such as "Run rm" from the first one must not turn up
        // in the checks below.
        if (outcome === 'retried') model.expect('Whole.', { session });
        // A small window is refused twice, once with all tools and once with fewer, so the same
        // refusal is queued again.
        if (namesSmallWindow(name)) model.expect(parts, { session });
        await host.gateway.dispatchTask(name, session);
        const [failure] = host.eventsOf(name, 'error');
        // The user gets one alert when something was asked again. An answer that is taken and a
        // failure without a second attempt bring none.
        const isTold = outcome === 'retried' || namesSmallWindow(name);
        assert.equal(host.eventsOf(name, 'alert').length, isTold ? 1 : 0);
        if (outcome instanceof RegExp) assert.match(failure.message, outcome);
        else assert.equal(failure, undefined);
        // The cases that fail end here. The others must have the whole answer both in the model's
        // history and in what the user sees.
        if (failure) return;
        assert.equal(host.storedMessages(name).at(-1)?.data.content, 'Whole.');
        const answers = host.uiHistory
          .getMessages(name)
          .filter(({ role, type }) => role === 'assistant' && type === 'text');
        // Compares the full list, so a half answer left on the screen or a whole one shown twice
        // fails as well.
        assert.deepEqual(
          answers.map(({ content }) => content),
          ['Whole.'],
        );
      }),
    ),
  );
});

test('tool calls are told apart however they are streamed', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // A call that is complete in one piece, with its arguments as JSON text.
  const whole = (tab: string) => ({ name: 'read_terminal_tab', arguments: `{"tabIdOrName":"${tab}"}` });
  // Index and id cannot be relied on alone. In the second case two calls share index 0 and an
  // empty id, yet both must survive. In the last one the id changes from x to y, but the second
  // piece has no name and completes the JSON of the first, so they are one call. The third case
  // gives the arguments as an object instead of text.
  const cases: [fragments: object[], tabs: string[]][] = [
    [
      [{ function: whole('a') }, { function: whole('b') }],
      ['a', 'b'],
    ],
    [
      [
        { index: 0, id: '', function: whole('a') },
        { index: 0, id: '', function: whole('b') },
      ],
      ['a', 'b'],
    ],
    [[{ index: 0, id: 'x', function: { ...whole('a'), arguments: { tabIdOrName: 'a' } } }], ['a']],
    [
      [
        { index: 0, id: 'x', function: { ...whole('a'), arguments: '{"tabIdOr' } },
        { index: 0, id: 'y', function: { arguments: 'Name":"a"}' } },
      ],
      ['a'],
    ],
  ];
  // Each case has a chat of its own, chat-0 to chat-3, so the calls collected below belong to that
  // case alone.
  for (const [index, [fragments, tabs]] of cases.entries()) {
    // Each fragment becomes a delta of its own within a single answer, and the second answer ends
    // the run after the tool results.
    model.expect(fragments.map(fragment)).expect('Done.');
    await host.gateway.dispatchTask(`chat-${index}`, 'Look');
    const calls = host.storedMessages(`chat-${index}`).flatMap(({ data }) => data.tool_calls ?? []);
    assert.deepEqual(
      calls.map(({ args }) => args.tabIdOrName),
      tabs,
    );
  }
});

test('a chat goes on after calls of tools that nobody has, and of tools without arguments that can be read', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // Three unusable calls come in one answer and a nameless one in the next, which makes four
  // results in this order.
  model
    .expect([
      { call: 'functions.read file', args: {} },
      { call: `multi_${'x'.repeat(80)}`, args: {} },
      // Without arguments, it would ask every host.
      { call: 'collect_facts', args: '{"targets":["web' },
    ])
    .expect([fragment({ index: 0, id: 'x', function: { arguments: '{"lines":5}' } })])
    .expect('Done.');
  await host.gateway.dispatchTask('chat', 'Look');
  const results = host.storedMessages('chat').filter(({ type }) => type === 'tool');
  // The pattern cuts the text from " object." on, so "The arguments are not a JSON object. ..." is
  // compared as "The arguments are not a JSON" and the details behind it do not matter.
  assert.deepEqual(
    results.map(({ data }) => String(data.content).replace(/ object\..*/, '')),
    [
      'Tool "functions.read file" is not supported. Call a tool by its exact name, such as exec_command.',
      `Tool "multi_${'x'.repeat(80)}" is not supported. Call a tool by its exact name, such as exec_command.`,
      'Parameter validation error for collect_facts: The arguments are not a JSON',
      'Tool "unnamed" is not supported. Call a tool by its exact name, such as exec_command.',
    ],
  );
  // The final answer shows that the run outlived all four bad calls.
  assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Done.');
});

test('a call with an argument that its tool does not have does nothing, and the model is told which', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // The `host` inside the step is unknown to the tool as well, so the check has to look into
  // nested values and not just at the top level.
  const steps = [{ kind: 'command', command: 'true', host: 'web-02' }];
  model
    .expect([{ call: 'manage_playbook', args: { action: 'create', name: 'p', steps, hosts: ['web-01'] } }])
    .expect([{ call: 'exec_command', args: { tabIdOrName: 'a', command: 'rm -r build', cwd: '/srv' } }])
    .expect('Done.');
  await host.gateway.dispatchTask('chat', 'Make a playbook');
  const results = host.storedMessages('chat').filter(({ type }) => type === 'tool');
  // Keeps the first sentence. The dot in `steps[0].host` has no space behind it, so the split
  // leaves that path whole.
  assert.deepEqual(
    results.map(({ data }) => String(data.content).split('. ')[0]),
    [
      'Parameter validation error for manage_playbook: This tool has no `steps[0].host`, `hosts`',
      'Parameter validation error for exec_command: This tool has no `cwd`',
    ],
  );
});

test('a call that the output limit has cut off is told as such, to the model and to the user', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // The arguments end in the middle of a string, so they are no valid JSON, and the finish reason
  // tells that the limit was the cause.
  const cutOff: AnswerPart[] = [
    { call: 'write_file', args: '{"filePath":"/tmp/a","content":"And so' },
    { finish: 'length' },
  ];
  // The first time it is asked again with more room.
  model.expect(cutOff).expect(cutOff).expect('Done.');
  await host.gateway.dispatchTask('chat', 'Write a long file');
  const result = host.storedMessages('chat').find(({ type }) => type === 'tool');
  // Unfinished JSON alone would look like a validation error, as with `collect_facts` above. Here
  // the model must learn that the call was cut off.
  assert.match(String(result?.data.content), /^The call is cut off/);
  assert.match(host.eventsOf('chat', 'alert')[0]!.message, /output limit within a tool call/);
  assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Done.');
});

test('what a provider attached to an answer goes back to its model, also from storage, and to no other', async (t) => {
  const { host, model } = await startAgentHost(t, { settings, models: { other: {} } });
  // The value is opaque to the agent and has to come back exactly as it was received.
  const extra_content = {
    google: { thought_signature: 'CiQB0e2Kb3JhbmRvbVNpZ25hdHVyZTEyMzQ1Njc4OTBhYmNkZWZnaA==' },
  };
  const call = {
    index: 0,
    id: 'x',
    function: { name: 'read_terminal_tab', arguments: '{"tabIdOrName":"a"}' },
    extra_content,
  };
  // Reads the latest request anew at each call and gives a pair for each assistant message in it:
  // its reasoning, and the extra content of its first tool call. An answer without calls has
  // undefined in the second place.
  const sentBack = () =>
    model.mainRequests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'assistant')
      .map((message) => [message.reasoning_content, message.tool_calls?.[0].extra_content]);
  const nothing = [undefined, undefined];

  model
    .expect([{ reasoning: 'I should ' }, { reasoning: 'look.' }, fragment(call)])
    .expect([{ reasoning: 'Easy.' }, 'Done.']);
  await host.gateway.dispatchTask('chat', 'Look');
  // The last request of this task carried the tool result, so it holds the answer with the call
  // but not yet "Easy.", which was the reply to it.
  assert.deepEqual(sentBack(), [['I should look.', extra_content]]);
  model.expect('Yes.');
  await host.gateway.dispatchTask('chat', 'Sure?');
  assert.deepEqual(sentBack(), [
    ['I should look.', extra_content],
    ['Easy.', undefined],
  ]);

  // From here on the profile points to the other model, while the chat and its history stay the
  // same.
  host.changeSettings({ models: { profiles: [{ id: 'profile', name: 'Profile', globalModelId: 'other' }] } });
  model.expect('Me too.');
  await host.gateway.dispatchTask('chat', 'And you?');
  // Three earlier answers are in the request, the call, "Done." and "Yes.", and each goes out
  // without reasoning and extra content.
  assert.deepEqual(sentBack(), [nothing, nothing, nothing]);
});

test('a run goes on with fewer of its older results when they are too much for the model', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // Six pages come to 180,000 characters and a seventh to 210,000, so the limit of 200,000 is
  // passed about halfway through the 14 pages.
  const page = 'x'.repeat(30_000);
  host.agent.setPluginTools([{ name: 'read_page', handler: () => page }]);
  limitContext(model, 200_000);
  for (let number = 1; number <= 14; number++) model.expect([{ call: 'read_page', args: { number } }]);
  model.expect('Read.');
  await host.gateway.dispatchTask('chat', 'Read it all');

  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  assert.equal(host.storedMessages('chat').at(-1)?.data.content, 'Read.');
  // The newest result must reach the model in full. Room is made at the expense of older ones.
  assert.equal(model.mainRequests.at(-1)!.body.messages.at(-1)!.content, page);
  const results = host.storedMessages('chat').filter(({ type }) => type === 'tool');
  // The set holds a single page only if no stored result was shortened: what is left out of a
  // request stays in the history.
  assert.deepEqual(new Set(results.map(({ data }) => data.content)), new Set([page]));
  // The run needs 15 answers, 14 calls and the last text, so fewer than 20 requests leave room for
  // at most four refusals.
  assert.ok(model.mainRequests.length < 20, 'a refusal frees room for several answers');
});

test('a run ends whole that fills the window itself, with long calls or with many', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // The result is tiny, so it is the arguments of the calls that fill the window, and dropping
  // results would not help.
  host.agent.setPluginTools([{ name: 'store_page', handler: () => 'Stored.' }]);
  // Each page starts with its number, so no two are alike and a lost or swapped one is noticed.
  const pages = (count: number, length: number) =>
    Array.from({ length: count }, (_, number) => `${number} `.padEnd(length, 'x'));
  // The first two cases hold 18 pages of 8,000 characters, 144,000 in all, far above their room.
  // The 45 small pages make just 9,000 characters, so there the text and structure around each
  // call count too.
  const cases: Record<string, [room: number, answers: string[][]]> = {
    'one by one': [60_000, pages(18, 8000).map((page) => [page])],
    'all at once': [30_000, [pages(18, 8000)]],
    'many small ones': [12_000, pages(45, 200).map((page) => [page])],
  };
  for (const [name, [room, answers]] of Object.entries(cases)) {
    const error = { message: 'This model has a maximum context length of 32000 tokens.' };
    // What the system says of itself is not the run's.
    let own = 0;
    const when = ({ messages }: ModelRequestBody) => {
      const { length } = JSON.stringify(messages);
      // Set at the first request the condition sees and kept from then on. That request is thus
      // never refused, and the room counts what the run adds to it.
      own ||= length;
      return length > own + room;
    };
    // Queued generously, since a refusal applies only while a request is too long and unused ones
    // do no harm to the test.
    for (let refusal = 0; refusal < 200; refusal++)
      model.expect([{ status: 400, error }], { session: name, when });
    for (const answer of answers) {
      const calls = answer.map((content) => ({ call: 'store_page', args: { content } }));
      // An answer may hold one call or all 18 of them, which leaves no older step to drop in the
      // second case.
      model.expect(['I go on.', ...calls], { session: name });
    }
    model.expect('Done.', { session: name });
    await host.gateway.dispatchTask(name, name);
    assert.deepEqual(host.eventsOf(name, 'error'), [], name);
    const stored = host.storedMessages(name);
    assert.equal(stored.at(-1)?.data.content, 'Done.', name);
    const written = stored.flatMap(({ data }) => data.tool_calls ?? []).map(({ args }) => args.content);
    // Compares first and asserts the outcome, so a failure prints this short message and not a
    // diff of the long pages.
    assert.ok(isDeepStrictEqual(written, answers.flat()), `${name}: the history keeps it all`);
    const seen = JSON.stringify(model.mainRequests.at(-1)!.body.messages);
    // The task's text equals the case name, so finding the name shows that the user's request was
    // not dropped with the older steps.
    assert.ok(seen.includes(name), `${name}: the request stays in sight`);
  }
});

test('a run ends whole whose provider cuts answers off at the end of the window and refuses nothing', async (t) => {
  // The usage reported below, 31,000 and 1,000 tokens, adds up to exactly this window.
  const { host, model } = await startAgentHost(t, { settings, models: { main: { maxTokens: 32_000 } } });
  host.agent.setPluginTools([{ name: 'store_page', handler: () => 'Stored.' }]);
  // The cut can fall within reasoning, visible text or a tool call, and each leaves a different
  // kind of remainder to clear away.
  const cutOff: Record<string, AnswerPart[]> = {
    'within a thought': [{ reasoning: 'I could' }],
    'within a text': ['I go'],
    'within a call': ['I go', { call: 'store_page', args: '{"content":"xx' }],
  };
  for (const [name, parts] of Object.entries(cutOff)) {
    // Ten pages of 8,000 characters pass this mark by the eighth at the latest, unless older ones
    // are left out.
    const when = ({ messages }: ModelRequestBody) => JSON.stringify(messages).length > 60_000;
    const answer = [...parts, { finish: 'length' }, { usage: { prompt: 31_000, completion: 1000 } }];
    for (let count = 0; count < 20; count++) model.expect(answer, { session: name, when });
    for (let page = 0; page < 10; page++) {
      const call = { call: 'store_page', args: { content: 'x'.repeat(8000) } };
      model.expect(['I go on.', call], { session: name });
    }
    model.expect('Done.', { session: name });
    await host.gateway.dispatchTask(name, name);
    // An alert that mentions "all tools" is let through. Any other alert or error fails the case.
    const warnings = host.eventsOf(name, 'alert').filter(({ message }) => !message.includes('all tools'));
    assert.deepEqual([...host.eventsOf(name, 'error'), ...warnings], [], name);
    const texts = host.uiHistory
      .getMessages(name)
      .filter(({ role, type }) => role === 'assistant' && type === 'text');
    assert.deepEqual(
      texts.map(({ content }) => content),
      [...Array(10).fill('I go on.'), 'Done.'],
      name,
    );
  }
});

test('a chat whose model has a smaller window than the settings say is summed up', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // Three logs of 60,000 characters fit into this limit, and the fourth brings the chat to
  // 240,000.
  limitContext(model, 200_000);
  for (let round = 1; round <= 5; round++) {
    model.expect(`Answer ${round}.`);
    await host.gateway.dispatchTask('chat', `Log ${round}: ${'x'.repeat(60_000)}`);
  }
  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  const seen = JSON.stringify(model.mainRequests.at(-1)!.body.messages);
  // The summary has taken the place of the oldest log, while a recent one is still there.
  assert.ok(seen.includes('SUM') && seen.includes('Log 4') && !seen.includes('Log 1'));
});

test('a model that takes no temperature but its own is asked without one, and refuses that once', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  const error = { message: "Unsupported value: 'temperature' does not support 0.7 with this model." };
  // Refuses on the mere presence of a temperature, whatever its value.
  const when = ({ temperature }: ModelRequestBody) => temperature !== undefined;
  for (let refusal = 0; refusal < 9; refusal++) model.expect([{ status: 400, error }], { when });
  model.expect('Hello.').expect('Yes.');
  await host.gateway.dispatchTask('chat', 'Hello?');
  await host.gateway.dispatchTask('chat', 'Are you there?');
  assert.deepEqual(host.eventsOf('chat', 'error'), []);
  // One refused request, its repeat without a temperature, and the second question. A fourth would
  // mean that the refusal was forgotten between the tasks.
  assert.equal(model.mainRequests.length, 3);
});

test('a run with more tools than many providers take says where to have fewer', async (t) => {
  const { host, model } = await startAgentHost(t, { settings });
  // These 128 alone would just reach the number in the alert; the agent's own tools take the run
  // past it.
  const tools = Array.from({ length: 128 }, (_, number) => ({ name: `tool_${number}`, handler: () => '' }));
  host.agent.setPluginTools(tools);
  model.expect([{ call: 'tool_1', args: {} }]).expect('Done.');
  await host.gateway.dispatchTask('chat', 'Go');
  const alerts = host.eventsOf('chat', 'alert');
  // The run makes two requests with these tools but warns once.
  assert.equal(alerts.length, 1);
  assert.match(alerts[0]!.message, /is offered \d{3} tools, .* more than 128\. Set "enable" to false/);
});
