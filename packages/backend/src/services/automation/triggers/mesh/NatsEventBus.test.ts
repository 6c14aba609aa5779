import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { prepareNatsServer } from '@tovrel/testing/network/natsServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { createTriggerRuntime } from '../createTriggerRuntime.ts';
import { NatsEventBus } from './NatsEventBus.ts';
import { stayConnected } from './stayConnected.ts';

function startNode(t: TestContext, url: string, queue?: string) {
  const bus = new NatsEventBus({ servers: url, queue, maxReconnectAttempts: 1, reconnectTimeWait: 10 });
  const leave = new AbortController();
  void stayConnected(bus, { signal: leave.signal, retryMs: 20, onUnavailable() {} });
  t.after(() => {
    leave.abort();
    return bus.close();
  });
  let publish: RawEventPublisher = () => {};
  const trigger = { enabled: true, kind: 'pattern', playbookId: 'p', cooldownSeconds: 0 } as const;
  const engine = createTriggerRuntime({
    automationManager: {
      listTriggers: () => [{ ...trigger, id: 't', name: 't', match: 'DOWN$', matchMode: 'regex' }],
    },
    terminalService: {
      rawEventPublisher: null,
      setRawEventPublisher: (next) => {
        publish = next;
      },
      isRunTerminal: () => false,
    },
    flattenSnapshot: () => ({}),
    natsBus: bus,
    runPlaybook: async () => 'ok',
    proposeChange: async () => 'ok',
  });
  const print = (terminalId: string) =>
    publish('terminal:data', { terminalId, data: 'link DOWN\r\n', offset: 0 });
  return { bus, engine, print };
}

async function until(holds: () => unknown) {
  while (!holds()) await sleep(10);
}

test('output fires a trigger once on each node, also after the mesh was away', async (t) => {
  const nats = await prepareNatsServer(t);
  const nodes = [startNode(t, nats.url), startNode(t, nats.url)] as const;
  const flush = async () => {
    for (const { bus } of [...nodes, ...nodes]) await bus.connection?.flush();
  };
  for (const round of [1, 2]) {
    await nats.start();
    await until(() => nodes.every(({ bus }) => bus.connected));
    await flush();
    nodes[0].print(`tab-${round}`);
    await flush();
    assert.deepEqual(
      nodes.map(({ engine }) => engine.listFires().length),
      [round, round],
    );
    await nats.kill();
    await until(() => nodes.every(({ bus }) => !bus.connected));
  }
});

test('in a queue group every event reaches another node than the one that it comes from', async (t) => {
  const nats = await prepareNatsServer(t);
  await nats.start();
  const nodes = [startNode(t, nats.url, 'group'), startNode(t, nats.url, 'group')] as const;
  await Promise.all(nodes.map(({ engine }) => engine.busReady));
  const heard = t.mock.method(nodes[1].engine, 'handleTerminalData');
  for (let event = 0; event < 200; event++) nodes[0].print(`tab-${event}`);
  for (const { bus } of nodes) await bus.connection?.flush();
  assert.equal(heard.mock.callCount(), 200);
});

test('a reason from the mesh comes as one line of bounded length', async (t) => {
  const nats = await prepareNatsServer(t);
  await nats.start();
  const [sender, receiver] = [startNode(t, nats.url), startNode(t, nats.url)];
  await Promise.all([sender.engine.busReady, receiver.engine.busReady]);
  const fire = t.mock.method(receiver.engine, 'fire_webhook');
  for (const reason of ['build\n  7 failed', 'x'.repeat(100_000)])
    sender.bus.publishTriggerFire({ triggerId: 'hook', reason });
  for (const { bus } of [sender, receiver]) await bus.connection?.flush();
  const [short, long] = fire.mock.calls.map(({ arguments: [, reason = ''] }) => reason);
  assert.deepEqual([short, long!.length], ['build 7 failed', 500]);
});

test('requests, streams and buckets carry JSON', async (t) => {
  const nats = await prepareNatsServer(t);
  const bus = new NatsEventBus({ servers: nats.url, prefix: 'ops' });
  await assert.rejects(bus.kvGet('b', 'k'), /NATS not connected/);
  await nats.start();
  await bus.connect();
  t.after(() => bus.connection?.close());
  const other = new NatsEventBus({ servers: nats.url, prefix: 'ops' });
  await other.connect();
  t.after(() => other.close());
  other.respond('double', (value) => Number(value) * 2);
  await other.connection?.flush();
  assert.equal(await bus.request('ops.double', 21), 42);
  await bus.streamAdd({ name: 'jobs', subjects: ['ops.job'] });
  await bus.jsPublish('job', { n: 1 }, { msgId: 'a' });
  assert.equal((await bus.jsPublish('job', { n: 1 }, { msgId: 'a' })).duplicate, true);
  assert.deepEqual(await bus.jsFetch('jobs', { batch: 1 }), [{ payload: { n: 1 }, subject: 'ops.job' }]);
  await bus.kvCreateBucket('b');
  await bus.kvPut('b', 'k', [1]);
  assert.deepEqual(await bus.kvGet('b', 'k'), { value: [1], revision: 1 });
  const seen: unknown[] = [];
  await bus.jsConsume('jobs', (payload) => seen.push(payload));
  await until(() => seen.length === 1);
  await bus.kvWatch('b', ({ operation, value }) => seen.push([operation, value]));
  await until(() => seen.length === 2);
  await bus.kvDelete('b', 'k');
  assert.equal(await bus.kvGet('b', 'k'), null);
  await until(() => seen.length === 3);
  assert.deepEqual(seen, [{ n: 1 }, ['PUT', [1]], ['DEL', undefined]]);
  await bus.close();
});

test('a guarded mesh takes the right login over TLS, and a server that nobody vouches for gets none', async (t) => {
  const { cert } = await createCertificate('127.0.0.1');
  const pem = join(temporaryDirectory(t), 'server.pem');
  writeFileSync(pem, cert);
  const nats = await prepareNatsServer(t, [
    '--user',
    'ops',
    '--pass',
    'right',
    '--tls',
    '--tlscert',
    pem,
    '--tlskey',
    pem,
  ]);
  await nats.start();
  const connect = async (password: string, tlsCa?: string) => {
    const bus = new NatsEventBus({ servers: nats.url, auth: { username: 'ops', password, tlsCa } });
    await bus.connect();
    await bus.close();
  };
  await connect('right', cert);
  await assert.rejects(connect('wrong', cert), /authorization/i);
  await assert.rejects(connect('right'), /self.signed/);
});
