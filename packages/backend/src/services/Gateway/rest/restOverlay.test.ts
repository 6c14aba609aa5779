import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, request as httpRequest } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { type TestContext, test } from 'node:test';
import { CORE_METHODS } from '@tovrel/shared/gateway/methodRegistry.ts';
import type { buildOpenApiDocument } from './openApiDocument.ts';
import { makeRestCatchAllHandler, readJsonBody } from './restOverlay.ts';

/** The overlay alone, with a record of what it calls; a method named "fail ..." fails with that text. */
async function startOverlay(t: TestContext) {
  const calls: [method: string, params: unknown][] = [];
  const handler = makeRestCatchAllHandler({
    isAuthorized: async ({ headers }) => headers.authorization !== 'no',
    async dispatch(method, params) {
      calls.push([method, params]);
      if (method.startsWith('fail ')) throw new Error(method.slice(5));
      if (method === 'observability:metricsPrometheus') return '';
      return method === 'text' ? 'up 1' : method === 'nothing' ? undefined : { method };
    },
  });
  const handled: Promise<void>[] = [];
  const server = createServer((request, response) => void handled.push(handler(request, response)));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  return { calls, handled, server, port, url: `http://127.0.0.1:${port}/api/v1` };
}

test('routes reach their methods with what the path, the query and the body say', async (t) => {
  const { calls, url } = await startOverlay(t);
  const post = (body?: unknown) => ({
    method: 'POST',
    body: body === undefined ? null : JSON.stringify(body),
  });
  const cases: [path: string, init: RequestInit, method: string, params: object][] = [
    ['/health/', {}, 'gateway:ping', {}],
    ['/methods?category=agent', {}, 'gateway:describe', {}],
    ['/sessions', post({ a: 1 }), 'gateway:createSession', {}],
    ['/history/search?q=a&q=b%20c', {}, 'history:search', { query: 'b c' }],
    ['/terminals/t1/write', post({ data: 'ls\n' }), 'terminal:write', { terminalId: 't1', data: 'ls\n' }],
    [
      '/terminals/t1/buffer?fromOffset=abc',
      {},
      'terminal:getBufferDelta',
      { terminalId: 't1', fromOffset: 0 },
    ],
    [
      '/terminals/t1/buffer?fromOffset=-5',
      {},
      'terminal:getBufferDelta',
      { terminalId: 't1', fromOffset: -5 },
    ],
    [
      '/sessions/a%20b/chat',
      post({ message: 'hi' }),
      'agent:startTask',
      { sessionId: 'a b', userInput: 'hi' },
    ],
    ['/sessions/s/chat-async', post(), 'agent:startTaskAsync', { sessionId: 's', userInput: '' }],
    ['/rpc', post({ method: 'memory:get' }), 'memory:get', {}],
  ];
  for (const [path, init, method, params] of cases) {
    const response = await fetch(url + path, init);
    assert.deepEqual([response.status, await response.json()], [200, { method }], path);
    assert.deepEqual(calls.pop(), [method, params]);
  }
});

test('answers and failures have the status that their words call for', async (t) => {
  const { url } = await startOverlay(t);
  const cases: [method: string, status: number, body: unknown][] = [
    ['nothing', 200, '{"ok":true}'],
    ['text', 200, 'up 1'],
    ['fail Session not found: x', 404, '{"error":"gateway_error","message":"Session not found: x"}'],
    [
      'fail Missing or INVALID parameter',
      400,
      '{"error":"gateway_error","message":"Missing or INVALID parameter"}',
    ],
    ['fail Disk full', 500, '{"error":"gateway_error","message":"Disk full"}'],
    [
      '',
      400,
      JSON.stringify({
        error: 'bad_request',
        message: 'POST /api/v1/rpc needs {"method": "...", "params": {...}}',
      }),
    ],
  ];
  for (const [method, status, body] of cases) {
    const response = await fetch(`${url}/rpc`, { method: 'POST', body: JSON.stringify({ method }) });
    assert.deepEqual([response.status, await response.text()], [status, body]);
  }
  const preflight = await fetch(`${url}/rpc`, { method: 'OPTIONS' });
  assert.deepEqual([preflight.status, preflight.headers.get('access-control-allow-origin')], [204, '*']);
  const unknown = await fetch(`${url}/sessions`, { method: 'DELETE' });
  assert.equal(unknown.status, 404);
  assert.match(await unknown.text(), /No REST route for DELETE \/api\/v1\/sessions/);
  const refused = await fetch(`${url}/health`, { headers: { authorization: 'no' } });
  assert.deepEqual([refused.status, await refused.json()], [401, { error: 'unauthorized' }]);
  const broken = await fetch(`${url}/terminals/%E0%A4%A/buffer`);
  assert.equal(broken.status, 500);
  assert.match(await broken.text(), /"error":"internal"/);
});

test('metrics go out under the type that Prometheus accepts, also when there are none', async (t) => {
  const response = await fetch(`${(await startOverlay(t)).url}/observability/metrics`);
  assert.equal(response.headers.get('content-type'), 'text/plain; version=0.0.4');
  assert.equal(await response.text(), '');
});

test('a message that does not arrive whole starts nothing', async (t) => {
  const { calls, handled, server, port, url } = await startOverlay(t);
  for (const body of ['{"message":"stop th', '"hi"', JSON.stringify({ message: 'x'.repeat(2_000_000) })]) {
    const response = await fetch(`${url}/sessions/s/chat`, { method: 'POST', body });
    assert.equal(response.status, 400);
    assert.match(await response.text(), /"bad_request","message":"The body must be a JSON object of at most/);
  }

  const path = '/api/v1/sessions/s/chat';
  const leaving = httpRequest({ port, path, method: 'POST', headers: { 'content-length': 100 } });
  leaving.on('error', () => {});
  leaving.write('{"message":"half');
  await once(server, 'request');
  leaving.destroy();
  await Promise.all(handled);
  assert.deepEqual(calls, []);

  const bytes = Buffer.from('{"message":"größer"}');
  const halves = Readable.from([bytes.subarray(0, 15), bytes.subarray(15)], { objectMode: false });
  assert.deepEqual(await readJsonBody(halves), { message: 'größer' }, 'a letter cut in two');
});

test('the document names every route and every method', async (t) => {
  const { url } = await startOverlay(t);
  const response = await fetch(`${url}/openapi.json`);
  const document = (await response.json()) as ReturnType<typeof buildOpenApiDocument>;
  const names = document['x-gateway-rpc-methods'];
  assert.deepEqual(
    CORE_METHODS.filter(({ name }) => !names.includes(name)),
    [],
  );
  const count = `Core RPC methods: ${names.length}. Categories: gateway, session,`;
  assert.ok(document.info.description.includes(count), document.info.description);
  assert.deepEqual(Object.keys(document.paths['/api/v1/sessions']!), ['get', 'post']);
  assert.equal(
    document.paths['/api/v1/sessions/:id/chat-async']?.post?.operationId,
    'POST__api_v1_sessions_id_chat_async',
  );
});
