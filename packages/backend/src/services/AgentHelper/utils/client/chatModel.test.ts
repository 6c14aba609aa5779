import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { inspect } from 'node:util';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import {
  type AnswerPart,
  Pause,
  type ScriptedModel,
  startScriptedModel,
} from '@tovrel/testing/model/scriptedModel.ts';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { startHttpProxy } from '@tovrel/testing/network/proxyServers.ts';
import { Agent, EnvHttpProxyAgent, getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { z } from 'zod';
import type { ChatMessageChunk } from '../streaming/ChatMessageChunk.ts';
import { ChatModel } from './chatModel.ts';
import type { ModelRequestError } from './ModelRequestError.ts';

const QUESTION: ChatMessage[] = [{ type: 'human', data: { content: 'hello' } }];

let endpoint: ScriptedModel;
before(async () => {
  endpoint = await startScriptedModel();
});
after(() => endpoint.close());

function connect(apiKey = endpoint.apiKey): ChatModel {
  return new ChatModel({ model: 'fake-main', apiKey, baseUrl: endpoint.baseUrl, temperature: 0.7 });
}

async function readAll(chunks: AsyncIterable<ChatMessageChunk>): Promise<ChatMessageChunk[]> {
  return Array.fromAsync(chunks);
}

const textOf = (chunks: ChatMessageChunk[]) => chunks.map((chunk) => chunk.data.content).join('');

test('a streamed answer brings text, whole tool calls and the last usage', async () => {
  const calls: AnswerPart[] = [
    { call: 'exec_command', args: { command: 'ls -la "a b"' }, id: 'a' },
    { call: 'wait', args: '{"seconds": 5', id: 'b' },
  ];
  const earlyUsage = { frame: { choices: [], usage: { total_tokens: 1 } } };
  endpoint.expect(['I ', earlyUsage, 'look.', ...calls, { usage: { prompt: 100, completion: 20 } }]);

  const chunks = await readAll(connect().stream(QUESTION));

  assert.equal(textOf(chunks), 'I look.');
  const last = chunks.at(-1)!.data;
  assert.deepEqual(last.tool_calls, [
    { id: 'a', name: 'exec_command', args: { command: 'ls -la "a b"' }, type: 'tool_call' },
  ]);
  assert.deepEqual(
    last.invalid_tool_calls?.map(({ id, args }) => ({ id, args })),
    [{ id: 'b', args: '{"seconds": 5' }],
  );
  const usages = chunks.flatMap((chunk) => chunk.data.usage_metadata ?? []);
  assert.deepEqual(usages.at(-1), { input_tokens: 100, output_tokens: 20, total_tokens: 120 });
});

test('blanks around a pasted key and address do no harm', async () => {
  endpoint.expect('Hi');
  const pasted = { apiKey: ` ${endpoint.apiKey} `, baseUrl: ` ${endpoint.baseUrl} ` };
  const model = new ChatModel({ model: 'fake-main', temperature: 0, ...pasted });
  assert.equal(textOf(await readAll(model.stream(QUESTION))), 'Hi');
});

test('a provider that never names a role is read as the assistant', async () => {
  endpoint.expect([{ roleless: true }, 'Hi', { call: 'wait', args: {} }]);
  const chunks = await readAll(connect().stream(QUESTION));
  assert.deepEqual(
    chunks.filter((chunk) => chunk.data.content !== '').map((chunk) => chunk.type),
    ['ai'],
  );
  assert.equal(chunks.at(-1)!.data.tool_calls?.[0]?.name, 'wait');
});

test('tool calls survive the habits of different providers', async () => {
  const fragment = (call: object): AnswerPart => ({ delta: { tool_calls: [call] } });
  const cases: { name: string; parts: AnswerPart[]; expected: [string, object][] }[] = [
    {
      name: 'id and name repeated with every fragment',
      parts: [
        fragment({ index: 0, id: 'x', function: { name: 'wait', arguments: '{"seconds"' } }),
        fragment({ index: 0, id: 'x', function: { name: 'wait', arguments: ':5}' } }),
      ],
      expected: [['wait', { seconds: 5 }]],
    },
    {
      name: 'every call under index 0',
      parts: [
        fragment({ index: 0, id: 'x', function: { name: 'wait', arguments: '{"seconds":5}' } }),
        fragment({ index: 0, id: 'y', function: { name: 'skill', arguments: '{"name":"s"}' } }),
      ],
      expected: [
        ['wait', { seconds: 5 }],
        ['skill', { name: 's' }],
      ],
    },
    {
      name: 'no id and no arguments',
      parts: [fragment({ index: 0, function: { name: 'list' } })],
      expected: [['list', {}]],
    },
  ];
  for (const { name, parts, expected } of cases) {
    endpoint.expect(parts);
    const calls = (await readAll(connect().stream(QUESTION))).at(-1)!.data.tool_calls ?? [];
    assert.deepEqual(
      calls.map((call) => [call.name, call.args]),
      expected,
      name,
    );
    assert.ok(
      calls.every((call) => call.id),
      name,
    );
  }
});

test('every failure says what happened, and none of them shows the key', async () => {
  const cases: { parts: AnswerPart[]; status: number | undefined; message: RegExp }[] = [
    {
      parts: [{ status: 429, error: { message: 'slow down' } }],
      status: 429,
      message: /^429 slow down$/,
    },
    {
      parts: [{ status: 400, error: { message: `wrong key ${endpoint.apiKey}` } }],
      status: 400,
      message: /^400 wrong key \[REDACTED:API_KEY\]$/,
    },
    {
      parts: [
        { status: 400, error: { message: 'Provider returned error', metadata: { raw: 'No such voice' } } },
      ],
      status: 400,
      message: /^400 Provider returned error: No such voice$/,
    },
    {
      parts: ['Hel', { frame: { error: { message: 'overloaded', code: 503 } } }],
      status: 503,
      message: /^503 overloaded$/,
    },
    {
      parts: ['Hel', { frame: { error: { message: 'no luck' } } }],
      status: undefined,
      message: /^no luck$/,
    },
    { parts: ['Hel', { cut: true }], status: undefined, message: /connection was lost.*terminated/ },
    { parts: [{ cut: true }], status: undefined, message: /^Connection error\. \(.*fetch failed/ },
  ];
  for (const { parts, status, message } of cases) {
    endpoint.expect(parts);
    await assert.rejects(readAll(connect().stream(QUESTION)), (error: Error & { status?: number }) => {
      assert.match(error.message, message);
      assert.equal(error.status, status);
      assert.ok(!JSON.stringify([error, error.stack]).includes(endpoint.apiKey));
      return true;
    });
  }
  const brokenKey = 'two\nlines';
  await assert.rejects(
    connect(brokenKey).invoke(QUESTION),
    (error: Error) => !error.message.includes(brokenKey),
  );
  await assert.rejects(connect('other').invoke(QUESTION), { status: 401, message: '401 invalid api key' });
});

test('a refusal tells how long to wait, in seconds or by a date', async () => {
  const cases: [retryAfter: string, minutes: number | undefined][] = [
    ['120', 2],
    [new Date(Date.now() + 3_600_000).toUTCString(), 60],
    [new Date(0).toUTCString(), undefined],
    ['soon', undefined],
  ];
  for (const [retryAfter, minutes] of cases) {
    endpoint.expect([{ status: 429, error: { message: 'slow down' }, retryAfter }]);
    await assert.rejects(connect().invoke(QUESTION), ({ retryAfterMs }: ModelRequestError) => {
      assert.equal(retryAfterMs && Math.round(retryAfterMs / 60_000), minutes);
      return true;
    });
  }
});

test('silence ends no request, before the first word or behind it', async (t) => {
  // Other requests of this process give up soon, for which Node.js takes five minutes.
  const usual = getGlobalDispatcher();
  setGlobalDispatcher(new Agent({ headersTimeout: 500 }));
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  t.after(() => {
    setGlobalDispatcher(usual);
    silent.closeAllConnections();
    silent.close();
  });
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const pauses = [new Pause(), new Pause()] as const;
  endpoint.expect([pauses[0], 'Hel', pauses[1], 'lo']);
  const answer = readAll(connect().stream(QUESTION));
  for (const pause of pauses) {
    await pause.reached;
    await assert.rejects(fetch(`http://127.0.0.1:${port}`), /fetch failed/);
    pause.release();
  }
  assert.equal(textOf(await answer), 'Hello');
});

test('requests take the proxy that Node.js has from the environment', async (t) => {
  const message = { role: 'assistant', content: 'By proxy.' };
  const proxy = createServer((_request, response) => {
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }));
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const { port } = proxy.address() as AddressInfo;
  const usual = getGlobalDispatcher();
  const proxied = new EnvHttpProxyAgent({ httpProxy: `http://127.0.0.1:${port}`, noProxy: '' });
  setGlobalDispatcher(proxied);
  t.after(async () => {
    setGlobalDispatcher(usual);
    await proxied.close();
    proxy.close();
  });
  const baseUrl = 'http://model.invalid/v1';
  const model = new ChatModel({ model: 'fake-main', apiKey: 'key', baseUrl, temperature: 0 });
  assert.equal((await model.invoke(QUESTION)).data.content, 'By proxy.');
});

test('a model by HTTPS is asked through the proxy that the environment names, one by HTTP directly', async (t) => {
  const { key, cert } = await createCertificate('127.0.0.1');
  const usualCertificates = getCACertificates('default');
  setDefaultCACertificates([...usualCertificates, cert]);
  const message = { role: 'assistant', content: 'From afar.' };
  const far = createTlsServer({ key, cert }, (_request, response) => {
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }));
  }).listen(0, '127.0.0.1');
  await once(far, 'listening');
  const { port } = far.address() as AddressInfo;
  const proxy = await startHttpProxy({ username: 'user', password: 'p@ss' });
  const usualEnvironment = process.env;
  t.after(async () => {
    process.env = usualEnvironment;
    setDefaultCACertificates(usualCertificates);
    await proxy.close();
    far.close();
  });
  const settings = { model: 'fake-main', apiKey: 'key', temperature: 0 };
  const askFar = () =>
    new ChatModel({ ...settings, baseUrl: `https://127.0.0.1:${port}/v1` }).invoke(QUESTION);

  process.env = { ...usualEnvironment, no_proxy: '', https_proxy: 'http://user:p#ss@127.0.0.1:1' };
  await assert.rejects(
    askFar,
    (error) => /"https_proxy"/.test(String(error)) && !/p#ss/.test(inspect(error)),
  );
  endpoint.expect('From here.');
  assert.equal((await connect().invoke(QUESTION)).data.content, 'From here.');

  process.env.https_proxy = `user:p%40ss@127.0.0.1:${proxy.port}`;
  assert.equal((await askFar()).data.content, 'From afar.');
  endpoint.expect('From here.');
  assert.equal((await connect().invoke(QUESTION)).data.content, 'From here.');
  assert.deepEqual(proxy.targets, [`127.0.0.1:${port}`]);
});

test('a stop ends the request wherever it stands', async () => {
  for (const parts of [[], ['Hel']]) {
    for (const streamed of [true, false]) {
      const pause = new Pause();
      const stop = new AbortController();
      endpoint.expect([...parts, pause, 'lo']);
      const answer = streamed
        ? readAll(connect().stream(QUESTION, stop.signal))
        : connect().invoke(QUESTION, stop.signal);
      await pause.reached;
      stop.abort();
      await assert.rejects(answer, { name: 'AbortError', message: 'AbortError' });
      await endpoint.requests.at(-1)!.abandoned;
    }
  }
});

test('a reader that stops early ends the request', async () => {
  endpoint.expect(['Hel', new Pause(), 'lo']);
  for await (const chunk of connect().stream(QUESTION)) {
    if (chunk.data.content !== '') break;
  }
  await endpoint.requests.at(-1)!.abandoned;
});

test('the conversation reaches the provider in its own form', async () => {
  endpoint.expect('ok');
  const marks = { _korvashMessageId: 'm', reasoning_content: 'secret thoughts' };
  const model = new ChatModel({
    model: 'fake-main',
    apiKey: endpoint.apiKey,
    baseUrl: endpoint.baseUrl,
    temperature: 0.7,
    requestParams: { temperature: 1, top_p: 0.5 },
  });
  const image = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AA==' } };
  await model.invoke([
    { type: 'system', data: { content: 'rules' } },
    { type: 'human', data: { content: [{ type: 'text', text: 'see' }, image], additional_kwargs: marks } },
    { type: 'ai', data: { content: '', tool_calls: [{ id: 'c', name: 'wait', args: { seconds: 5 } }] } },
    { type: 'tool', data: { content: 'done', tool_call_id: 'c', name: 'wait' } },
  ]);
  assert.deepEqual(endpoint.requests.at(-1)!.body, {
    temperature: 1,
    top_p: 0.5,
    model: 'fake-main',
    messages: [
      { role: 'system', content: 'rules' },
      { role: 'user', content: [{ type: 'text', text: 'see' }, image] },
      {
        role: 'assistant',
        content: null,
        tool_calls: [{ id: 'c', type: 'function', function: { name: 'wait', arguments: '{"seconds":5}' } }],
      },
      { role: 'tool', content: 'done', tool_call_id: 'c', name: 'wait' },
    ],
    stream: false,
  });
});

test('each of several questions at once gets the room that its endpoint gives only when asked', async () => {
  const pauses = [new Pause(), new Pause()];
  for (const pause of pauses) endpoint.expect([pause, { reasoning: 'Hm' }, { finish: 'length' }]);
  for (const _ of pauses) endpoint.expect('Done.', { when: ({ max_tokens }) => max_tokens !== undefined });
  const model = new ChatModel({
    model: 'short-winded',
    apiKey: endpoint.apiKey,
    baseUrl: endpoint.baseUrl,
    temperature: 0,
    maxTokens: 32_000,
  });
  const answers = pauses.map(() => model.invoke(QUESTION));
  for (const pause of pauses) await pause.reached;
  for (const pause of pauses) pause.release();
  for (const answer of answers) assert.equal((await answer).data.content, 'Done.');
});

test('structured answers are validated in both modes', async () => {
  const schema = z.object({ decision: z.enum(['allow', 'block']), reason: z.string().min(1) });
  for (const method of ['json_schema', 'function_calling'] as const) {
    const ask = () => connect().invokeStructured(QUESTION, { schema, name: 'write_stdin', method });
    endpoint.decide('write_stdin', { decision: 'allow', reason: 'ok' });
    assert.deepEqual(await ask(), { decision: 'allow', reason: 'ok' });
    endpoint.decide('write_stdin', { decision: 'perhaps', reason: 'ok' });
    await assert.rejects(ask(), z.ZodError);
    endpoint.decide('write_stdin', ['The request timed out.']);
    await assert.rejects(ask(), /is not JSON|did not call/);
  }
});

test('a torn conversation reaches the provider with whole tool turns', async () => {
  const message = (type: string, content: string, more = {}): ChatMessage => ({
    type,
    data: { content, ...more },
  });
  const calls = (...ids: string[]) => ({ tool_calls: ids.map((id) => ({ id, name: 'wait', args: {} })) });
  endpoint.expect('ok');
  await connect().invoke([
    message('tool', 'result of a turn before the view', { tool_call_id: 'old' }),
    message('human', 'hello'),
    message('ai', '', calls('a', 'b', 'lost')),
    message('tool', 'picture', { tool_call_id: 'a' }),
    message('human', 'the picture'),
    message('tool', 'second', { tool_call_id: 'b' }),
    message('ai', '', calls('a')),
    message('tool', 'the id again', { tool_call_id: 'a' }),
    message('ai', '', calls('stopped')),
    message('ai', 'I look.', calls('pending')),
  ]);
  const sent = endpoint.requests.at(-1)!.body.messages;
  assert.deepEqual(
    sent.map(({ content, tool_calls }) => content ?? tool_calls?.map((call) => call.id)),
    ['hello', ['a', 'b'], 'picture', 'second', 'Noted.', 'the picture', ['a'], 'the id again', 'I look.'],
  );
});

test('half a character, as a cut leaves it, never reaches the provider', async () => {
  const half = '🚀'.slice(0, 1);
  endpoint.expect('Fine.');
  await readAll(
    connect().stream([
      { type: 'human', data: { content: `cut ${half}` } },
      { type: 'human', data: { content: [{ type: 'text', text: `🚀 ${half}` }] } },
    ]),
  );
  assert.deepEqual(
    endpoint.requests.at(-1)?.body.messages[0]?.content,
    ['cut \uFFFD', '🚀 \uFFFD'].map((text) => ({ type: 'text', text })),
  );
});
