import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { readBytes } from '../../../util/disk/readBytes.ts';
import { SSHBackend } from '../SSHBackend.ts';

const server = await startSshServer();
after(() => server.close());
const backend = new SSHBackend();

const MIB = 1024 * 1024;
const BLOCK = randomBytes(MIB);
const BLOCKS = 100;

/** A server behind the forwards that serves each connection with `serve`. */
async function startTarget(serve: (socket: Socket) => void): Promise<{ port: number; close(): void }> {
  const target: Server = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on('error', () => {});
    serve(socket);
  }).listen(0, '127.0.0.1');
  await once(target, 'listening');
  return { port: (target.address() as AddressInfo).port, close: () => target.close() };
}

async function connectTo(port: number): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true });
  await once(socket, 'connect');
  return socket;
}

/** Opens a connection through the SOCKS5 server of a forward; `firstData` travels in one piece with the request. */
async function connectThroughSocks(proxyPort: number, port: number, firstData = ''): Promise<Socket> {
  const socket = await connectTo(proxyPort);
  const address = Buffer.concat([Buffer.of(5, 1, 0, 3, 9), Buffer.from('127.0.0.1'), Buffer.alloc(2)]);
  address.writeUInt16BE(port, address.length - 2);
  socket.write(Buffer.of(5, 1, 0));
  assert.deepEqual(await readBytes(socket, 2), Buffer.of(5, 0));
  socket.write(Buffer.concat([address, Buffer.from(firstData)]));
  assert.deepEqual(await readBytes(socket, 10), Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
  return socket;
}

async function sendBlocks(socket: Socket): Promise<void> {
  for (let block = 0; block < BLOCKS; block++) {
    if (!socket.write(BLOCK)) await once(socket, 'drain');
  }
  socket.end();
}

/** The checksum of everything up to the other side's end. */
async function digest(socket: Socket): Promise<string> {
  const hash = createHash('sha256');
  socket.on('data', (chunk) => hash.update(chunk));
  await once(socket, 'end');
  return hash.digest('hex');
}

const expected = createHash('sha256');
for (let block = 0; block < BLOCKS; block++) expected.update(BLOCK);
const EXPECTED = expected.digest('hex');

test('every kind of forward carries 100 MB each way while memory stays flat', async (t) => {
  const received: Promise<string>[] = [];
  let reading = Promise.withResolvers<void>();
  const target = await startTarget(async (socket) => {
    const sending = sendBlocks(socket);
    // The sender must wait for a reader who takes a break.
    await reading.promise;
    received.push(digest(socket));
    await sending;
  });
  t.after(() => target.close());
  const [local, dynamic, remote] = await Promise.all([findFreePort(), findFreePort(), findFreePort()]);
  const tab = await openSshTab(t, backend, server, {
    tunnels: [
      { type: 'Local', port: local, targetAddress: '', targetPort: target.port },
      { type: 'Dynamic', port: dynamic },
      {
        type: 'Remote',
        host: '127.0.0.1',
        port: remote,
        targetAddress: '127.0.0.1',
        targetPort: target.port,
      },
    ],
  });
  await tab.until(/korvash_precmd/);

  const roads = {
    local: () => connectTo(local),
    dynamic: () => connectThroughSocks(dynamic, target.port),
    remote: () => connectTo(remote),
  };
  for (const [name, open] of Object.entries(roads)) {
    reading = Promise.withResolvers();
    const socket = await open();
    const sending = sendBlocks(socket);
    let sent = -1;
    while (sent !== socket.bytesWritten) {
      sent = socket.bytesWritten;
      await pause(200);
    }
    assert.ok(
      sent < 0.7 * BLOCKS * MIB,
      `${name}: ${sent} bytes are under way to a reader who does not read`,
    );
    reading.resolve();
    assert.equal(await digest(socket), EXPECTED, name);
    await sending;
  }
  assert.deepEqual(await Promise.all(received), [EXPECTED, EXPECTED, EXPECTED]);

  backend.kill(tab.id);
  for (const port of [local, dynamic, remote]) await untilFree(port);
});

/** Resolves when somebody else can listen on the port. */
async function untilFree(port: number): Promise<void> {
  while (true) {
    const probe = createServer().listen(port, '127.0.0.1');
    const isFree = await once(probe, 'listening').then(
      () => true,
      () => false,
    );
    if (isFree) {
      probe.close();
      return;
    }
    await pause(20);
  }
}

test('a forward whose port is held is told, keeps nobody waiting, and opens once the port is free', async (t) => {
  const echo = await startTarget((socket) => socket.pipe(socket));
  t.after(() => echo.close());
  const [local, remote, other] = await Promise.all([findFreePort(), findFreePort(), findFreePort()]);
  const holders = [local, remote].map((port) => createServer().listen(port, '127.0.0.1'));
  await Promise.all(holders.map((holder) => once(holder, 'listening')));
  const target = { targetAddress: '127.0.0.1', targetPort: echo.port };
  const tab = await openSshTab(t, backend, server, {
    tunnels: [
      { type: 'Remote', name: 'webhook', port: remote, ...target },
      { type: 'Local', port: local, ...target },
      { type: 'Local', port: other, ...target },
    ],
  });
  await tab.until(/✘ Port forward failed: webhook: Unable to bind.*EADDRINUSE.*korvash_precmd/s);
  const echoes = async (port: number) => {
    const socket = await connectTo(port);
    socket.write('still here');
    return String(await readBytes(socket, 10));
  };
  assert.equal(await echoes(other), 'still here');
  for (const holder of holders) holder.close();
  for (const port of [local, remote]) {
    while ((await echoes(port).catch(() => '')) !== 'still here') await pause(50);
  }
});

test('the SOCKS5 server keeps early data in order and turns away what it does not serve', async (t) => {
  const echo = await startTarget((socket) => socket.pipe(socket));
  t.after(() => echo.close());
  const port = await findFreePort();
  const tab = await openSshTab(t, backend, server, { tunnels: [{ type: 'Dynamic', port }] });
  await tab.until(/korvash_precmd/);

  const socket = await connectThroughSocks(port, echo.port, 'first, ');
  socket.write('second');
  assert.equal(String(await readBytes(socket, 13)), 'first, second');

  const answers: [string, number[], number[]][] = [
    ['only a password is offered', [5, 1, 2], [5, 0xff]],
    ['BIND', [5, 1, 0, 5, 2, 0, 1, 127, 0, 0, 1, 0, 22], [5, 0, 5, 7, 0, 1, 0, 0, 0, 0, 0, 0]],
    [
      'a closed port on ::1',
      [5, 1, 0, 5, 1, 0, 4, ...Array(15).fill(0), 1, 0, 1],
      [5, 0, 5, 5, 0, 1, 0, 0, 0, 0, 0, 0],
    ],
    ['SOCKS4', [4, 1, 0, 22, 127, 0, 0, 1, 0], []],
  ];
  for (const [name, request, answer] of answers) {
    const client = connect(port, '127.0.0.1');
    const closed = new Promise((resolve) => client.on('close', resolve));
    // One byte a packet: no field may depend on how the network cuts.
    for (const byte of request) {
      client.write(Buffer.of(byte));
      await pause(1);
    }
    const chunks: Uint8Array[] = [];
    client.on('error', () => {});
    client.on('data', (chunk: Buffer) => chunks.push(chunk));
    await closed;
    assert.deepEqual([...Buffer.concat(chunks)], answer, name);
  }
});

test('a client that breaks off at once leaves no connection open behind the forward', async (t) => {
  const ended = Promise.withResolvers<void>();
  const target = await startTarget((socket) =>
    socket.resume().on('end', () => ended.resolve(void socket.end())),
  );
  t.after(() => target.close());
  const port = await findFreePort();
  const tab = await openSshTab(t, backend, server, {
    tunnels: [{ type: 'Local', port, targetPort: target.port }],
  });
  await tab.until(/korvash_precmd/);
  (await connectTo(port)).resetAndDestroy();
  await ended.promise;
});
