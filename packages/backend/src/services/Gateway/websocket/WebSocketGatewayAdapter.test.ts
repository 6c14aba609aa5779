import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { WebSocket } from 'ws';
import type { GatewayTransport } from '../GatewayTransport.ts';
import { TransportHub } from '../TransportHub.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import { GatewayRateLimiter } from './GatewayRateLimiter.ts';
import { httpRouteMatches } from './gatewayServer.ts';
import { WebSocketGatewayAdapter, type WebSocketGatewayAdapterOptions } from './WebSocketGatewayAdapter.ts';

const quietLogger = { info: () => {}, warn: () => {}, error: () => {} };

async function startAdapter(t: TestContext, options: Partial<WebSocketGatewayAdapterOptions> = {}) {
  const hub = new TransportHub();
  const registry = {
    registerTransport: (transport: GatewayTransport) => hub.register(transport),
    unregisterTransport: (id: string) => hub.unregister(id),
  };
  const adapter = new WebSocketGatewayAdapter(registry, {
    host: '127.0.0.1',
    port: 0,
    logger: quietLogger,
    executeRequest: async ({ method, params }, connection) => {
      if (method === 'fail') throw new WebSocketRpcError('NOT_FOUND', 'No such thing.');
      if (method === 'isSameMachine') return connection.isSameMachine;
      if (method === 'scopes') return connection.scopes;
      return { method, params };
    },
    ...options,
  });
  const address = await adapter.start();
  t.after(() => adapter.stop());
  return { adapter, hub, port: address?.port };
}

/** The next `count` frames that the client receives. */
function readFrames(socket: WebSocket, count: number): Promise<Record<string, unknown>[]> {
  return new Promise((resolve, reject) => {
    const frames: Record<string, unknown>[] = [];
    const onMessage = (data: unknown) => {
      frames.push(JSON.parse(String(data)));
      if (frames.length < count) return;
      socket.off('message', onMessage);
      resolve(frames);
    };
    socket.on('message', onMessage);
    socket.once('close', () => reject(new Error(`Closed after ${frames.length} of ${count} frames.`)));
  });
}

test('requests sent during admission are answered in order, notifications and broken frames never', async (t) => {
  const admitted = Promise.withResolvers<boolean>();
  const { port } = await startAdapter(t, {
    accessTokenAuth: {
      verifyToken: () => admitted.promise,
      allowLocalhostWithoutToken: false,
      scopesForToken: async (token) => [`${token}:*`],
    },
  });
  const socket = new WebSocket(`ws://127.0.0.1:${port}/?access_token=x`);
  await once(socket, 'open');
  for (const text of ['not json', '[]', '{"method":"quiet"}', '{"id":7,"method":"echo","params":{"a":1}}']) {
    socket.send(text);
  }
  socket.send('{"id":"f","method":"fail"}');
  socket.send('{"id":"s","method":"scopes"}');
  const frames = readFrames(socket, 3);
  admitted.resolve(true);
  assert.deepEqual(await frames, [
    { type: 'gateway:response', id: '7', ok: true, result: { method: 'echo', params: { a: 1 } } },
    { type: 'gateway:response', id: 'f', ok: false, error: { code: 'NOT_FOUND', message: 'No such thing.' } },
    { type: 'gateway:response', id: 's', ok: true, result: ['x:*'] },
  ]);
  socket.close();
});

test('a refused client sees only the close code', async (t) => {
  const { port, hub } = await startAdapter(t, {
    accessTokenAuth: { verifyToken: async () => false, allowLocalhostWithoutToken: false },
  });
  const socket = new WebSocket(`ws://127.0.0.1:${port}/`, { headers: { 'x-access-token': 'wrong' } });
  socket.on('message', () => assert.fail('A refused client got a frame.'));
  const [code, reason] = await once(socket, 'close');
  assert.deepEqual([code, String(reason)], [1008, 'Unauthorized']);
  assert.equal(hub.transports.size, 0);
});

test('requests are charged to the client, but not typing nor what holds the agent back', async (t) => {
  const { port } = await startAdapter(t, { rateLimiter: new GatewayRateLimiter({ capacity: 1 }) });
  const socket = new WebSocket(`ws://127.0.0.1:${port}/`);
  await once(socket, 'open');
  const free = ['terminal:write', 'agent:stopTask', 'agent:replyMessage', 'agent:replyCommandApproval'];
  const methods = ['echo', 'echo', ...free, ...free];
  for (const method of methods) socket.send(JSON.stringify({ id: method, method }));
  const frames = await readFrames(socket, methods.length);
  assert.deepEqual(
    frames.filter(({ ok }) => !ok),
    [
      {
        type: 'gateway:response',
        id: 'echo',
        ok: false,
        error: { code: 'RATE_LIMITED', message: 'rate limited; retry in 1s' },
      },
    ],
  );
  socket.close();
});

test('pushes reach every client; stopping closes them and frees the port', async (t) => {
  const { adapter, port, hub } = await startAdapter(t);
  const sockets: WebSocket[] = [];
  for (let client = 0; client < 2; client++) {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`);
    sockets.push(socket);
    await once(socket, 'open');
    socket.send('{"id":1,"method":"isSameMachine"}');
    assert.equal((await readFrames(socket, 1))[0]?.result, true);
  }
  const pushed = Promise.all(sockets.map((socket) => readFrames(socket, 1)));
  hub.send('terminal:data', { data: 'ü' });
  const frame = { type: 'gateway:raw', channel: 'terminal:data', payload: { data: 'ü' } };
  assert.deepEqual(await pushed, [[frame], [frame]]);

  const closed = Promise.all(sockets.map((socket) => once(socket, 'close')));
  await adapter.stop();
  assert.deepEqual(
    (await closed).map(([code]) => code),
    [1001, 1001],
  );
  assert.equal(hub.transports.size, 0);
  await assert.rejects(fetch(`http://127.0.0.1:${port}/`));
});

test('a client that stops reading is let go, and the others stay', async (t) => {
  const { port, hub } = await startAdapter(t);
  const [stalled, reading] = [0, 1].map(() => new WebSocket(`ws://127.0.0.1:${port}/`)) as [
    WebSocket,
    WebSocket,
  ];
  stalled.on('error', () => {});
  await Promise.all([once(stalled, 'open'), once(reading, 'open')]);
  while (hub.transports.size < 2) await setImmediate();
  stalled.pause();
  for (let megabytes = 0; hub.transports.size === 2 && megabytes < 200; megabytes++) {
    hub.send('terminal:data', 'x'.repeat(1e6));
    await setImmediate();
  }
  assert.equal(hub.transports.size, 1);
  assert.equal(reading.readyState, WebSocket.OPEN);
  reading.close();
});

test('a long answer arrives whatever is pushed meanwhile, and one without a JSON form is said to fail', async (t) => {
  const answered = Promise.withResolvers<void>();
  const { port, hub } = await startAdapter(t, {
    async executeRequest({ method }) {
      if (method === 'endless') return 1n;
      setImmediate().then(answered.resolve);
      return 'x'.repeat(45e6);
    },
  });
  const socket = new WebSocket(`ws://127.0.0.1:${port}/`);
  await once(socket, 'open');
  const frames = readFrames(socket, 3);
  socket.send('{"id":1,"method":"endless"}');
  socket.send('{"id":2,"method":"long"}');
  socket.pause();
  await answered.promise;
  hub.send('terminal:data', {});
  socket.resume();
  const [failure, answer, push] = await frames;
  assert.deepEqual([failure?.ok, answer?.ok, push?.channel], [false, true, 'terminal:data']);
  socket.close();
});

test('a port that is taken fails the start', async (t) => {
  const { port } = await startAdapter(t);
  await assert.rejects(startAdapter(t, { port }), { code: 'EADDRINUSE' });
});

test('routes match exactly, by parts, or below their base', () => {
  const cases: [string, string, boolean][] = [
    ['/api/v1/*', '/api/v1', true],
    ['/api/v1/*', '/api/v1/a/b', true],
    ['/api/v1/*', '/api/v1x', false],
    ['/dashboard', '/dashboard/', true],
    ['/dashboard', '/dashboard/json', false],
    ['/s/:id/chat', '/s/42/chat', true],
    ['/s/:id/chat', '/s/chat', false],
  ];
  for (const [pattern, path, matches] of cases) {
    assert.equal(httpRouteMatches(pattern, path), matches, `${pattern} ${path}`);
  }
});

test('a quiet connection carries a ping every 30 seconds, before a proxy would end it', async (t) => {
  const { port, hub } = await startAdapter(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  await once(socket, 'open');
  while (hub.transports.size === 0) await setImmediate();
  for (let ping = 0; ping < 3; ping++) {
    const pinged = once(socket, 'ping');
    t.mock.timers.tick(30_000);
    await pinged;
  }
  socket.terminate();
});

test('the system watches over a quiet connection, whose client may have lost its network', async (t) => {
  const { port } = await startAdapter(t);
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  await once(socket, 'open');
  const localPort = port?.toString(16).toUpperCase().padStart(4, '0');
  // Established, and 02 for the timer that asks; until the last bytes are acknowledged, another one runs.
  const watched = new RegExp(`:${localPort} \\S+ 01 \\S+ 02:`);
  while (!watched.test(readFileSync('/proc/net/tcp', 'utf8'))) await setImmediate();
  socket.terminate();
});
