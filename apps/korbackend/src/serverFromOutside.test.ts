import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { createConnection } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import type { DescribePayload } from '@tovrel/shared/gateway/methodRegistry.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { WebSocket } from 'ws';

const run = promisify(execFile);

type Headers = Record<string, string>;

async function httpStatus(url: string, headers: Headers): Promise<number | undefined> {
  const [response] = await once(request(`${url}/api/v1/methods`, { headers }).end(), 'response');
  response.resume();
  return response.statusCode;
}

/** The code with which the server closes the connection, or 0 when it lets the client in. */
async function refusalCode(url: string, headers: Headers): Promise<number> {
  const socket = new WebSocket(url, { headers });
  const refused = once(socket, 'close').then(([code]) => code as number);
  socket.on('open', () => socket.send('{"id":1,"method":"gateway:ping"}'));
  const code = await Promise.race([once(socket, 'message').then(() => 0), refused]);
  socket.terminate();
  return code;
}

test('programs of this machine and holders of a token get in, by WebSocket and by REST', async (t) => {
  const { url, dataDir, connect } = await startServer(t);
  const { stdout } = await run(process.execPath, [join(import.meta.dirname, 'createToken.ts'), 'laptop'], {
    env: { KORBACKEND_DATA_DIR: dataDir },
  });
  const token = stdout.trim().split('\n').at(-1)!;
  const foreign = { origin: 'https://evil.example' };
  const relayed = { 'x-forwarded-for': '203.0.113.7', authorization: `Bearer ${token}` };
  const cases: [headers: Headers, isAdmitted: boolean][] = [
    [{}, true],
    [foreign, false],
    [{ ...foreign, authorization: `Bearer ${token}` }, true],
    [{ host: 'rebound.example' }, false],
    [{ ...foreign, authorization: `Bearer ${token}x` }, false],
    // What a proxy on this machine relays; the refusals of strangers lock nobody out who has a token.
    ...['forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-forwarded-proto', 'x-real-ip', 'via'].map(
      (name): [Headers, boolean] => [{ [name]: '203.0.113.7' }, false],
    ),
    [relayed, true],
  ];
  for (const [headers, isAdmitted] of cases) {
    const answers = [await refusalCode(url, headers), await httpStatus(url, headers)];
    assert.deepEqual(answers, isAdmitted ? [0, 200] : [1008, 401], JSON.stringify(headers));
  }
  assert.deepEqual(await (await connect(relayed)).call('gateway:isSameMachine'), { sameMachine: false });
  // The health checks of HAProxy and Apache, which serve nobody while they are refused.
  for (const lines of ['', 'Host: 127.0.0.1\r\n']) {
    const check = createConnection(Number(new URL(url).port), '127.0.0.1');
    check.write(`GET /api/v1/health HTTP/1.0\r\n${lines}\r\n`);
    assert.match(String(await once(check, 'data')), /^HTTP\/1.1 200 /);
  }

  const neighbour = await connect();
  const holder = new WebSocket(url, { headers: relayed });
  await once(holder, 'open');
  writeFileSync(join(dataDir, 'access-tokens.json'), '{"tokens": []}');
  assert.equal((await once(holder, 'close'))[0], 1008);
  await neighbour.call('gateway:ping');
});

test('every method takes every kind of nonsense, and answers', async (t) => {
  const server = await startServer(t, { env: { TOVREL_RATE_LIMIT_BURST: '100000' } });
  const client = await server.connect();
  const { methods } = await client.call<DescribePayload>('gateway:describe');
  const unlisted = [
    'filesystem:readFileBase64',
    'filesystem:writeFileBase64',
    'memory:search',
    'memory:append',
  ];
  const names = [...methods.map(({ name }) => name), ...unlisted, '__proto__', 'constructor', 'ops:toString'];
  const parameterNames =
    'terminalId data config cols rows title paths selectionText fromOffset prompt profileId filePath dirPath ' +
    'content contentBase64 maxBytes sourceTerminalId targetTerminalId targetDirPath sourcePaths mode origin ' +
    'targetPath sourcePath transferId payload sessionId userInput options messageId approvalId decision id ' +
    'sessionIds newTitle query fileName name enabled note model settings listName rule __proto__ constructor';
  const values = [null, -1.5, '../../x', [null, {}], { id: 5, host: {}, text: 5, images: 5 }, true];
  const nonsense = values.map((value) =>
    Object.fromEntries(parameterNames.split(' ').map((name) => [name, value])),
  );
  for (const method of names) {
    const answers = await Promise.all(
      [null, [], 5, ...nonsense].map((params) => client.request(method, params)),
    );
    for (const { error } of answers) {
      // What a program says of itself when it meets a value that it did not expect.
      assert.doesNotMatch(
        error?.message ?? '',
        /undefined|is not a function|Cannot read|argument must be/,
        method,
      );
    }
  }
  assert.doesNotMatch(server.output(), /Unexpected failure/);
  assert.equal(await server.stop(), 0);
});

test('huge frames, silent clients and crowds leave the server small, quick and able to stop', async (t) => {
  const server = await startServer(t);
  const open = async (headers: Headers = {}) => {
    const socket = new WebSocket(server.url, { headers });
    socket.on('error', () => {});
    await once(socket, 'open');
    return socket;
  };
  const huge = Buffer.alloc(100e6, ' ');
  const [sender, stranger] = await Promise.all([open(), open({ host: 'rebound.example' })]);
  const closed = Promise.all([sender, stranger].map((socket) => once(socket, 'close')));
  for (const socket of [sender, stranger]) socket.send(huge);
  // The reason is lost when the rest of the frame is still on its way.
  for (const [code] of await closed) assert.match(String(code), /^(1009|1008|1006)$/);

  const crowd = await Promise.all(Array.from({ length: 300 }, () => open()));
  for (const socket of crowd.slice(0, 10)) socket.pause();
  const client = await server.connect();
  client.call('terminal:write', { terminalId: 'local-main', data: 'seq 100000; echo over-$((1 + 1))\n' });
  await client.push<{ data?: string } | undefined>((output) => /over-2/.test(output?.data ?? ''));
  const { stdout } = await run('ps', ['-o', 'rss=', '-p', String(server.pid)]);
  assert.ok(Number(stdout) < 600_000, `The server has taken ${stdout.trim()} KiB.`);
  assert.equal(await server.stop(), 0);
  for (const socket of crowd) socket.terminate();
});
