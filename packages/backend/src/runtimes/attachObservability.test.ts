import assert from 'node:assert/strict';
import { once } from 'node:events';
import { cpSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { MONITOR_SNAPSHOT } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { assertOtlp } from '@tovrel/testing/observability/assertOtlp.ts';
import { startObservedHost } from '@tovrel/testing/observability/observedHost.ts';
import { WebSocket } from 'ws';
import { wirePlugins } from './attachObservability.ts';

function setEnv(t: TestContext, name: string, value: string) {
  process.env[name] = value;
  t.after(() => delete process.env[name]);
}

/** Takes whatever is posted; `received` waits for so many bodies under the path. */
async function startReceiver(t: TestContext) {
  const posts: { path?: string; body: string }[] = [];
  const arrivals = new Listeners();
  const server = createServer(async (request, response) => {
    posts.push({ path: request.url, body: await text(request) });
    response.end();
    arrivals.notify();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close().closeAllConnections());
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async received(path: string, count = 1) {
      const bodies = () => posts.filter((post) => post.path === path).map(({ body }) => body);
      while (bodies().length < count) await arrivals.next();
      return bodies();
    },
  };
}

test('a port that opens early serves an empty fleet, and the real one later; strangers get neither', async (t) => {
  const { url, socketUrl, observe } = await startObservedHost(t);
  const client = await GatewayClient.connect(socketUrl);
  const headline = async () =>
    JSON.parse(await (await fetch(`${url}/dashboard/json`, { method: 'POST' })).text()).headline;
  for (const method of ['observability:etwParse', 'observability:liveDashboardSubscribe']) {
    await assert.rejects(
      client.call(method),
      /INTERNAL_ERROR observability is not available on this runtime/,
    );
  }
  assert.equal(await headline(), undefined);
  assert.match(await (await fetch(`${url}/dashboard/`)).text(), />All clear\.<.*>No traces yet\.</s);

  observe();
  assert.equal(await headline(), 'All clear · nothing to act on');
  for (const path of ['/dashboard', '/dashboard/json']) {
    const refused = await fetch(url + path, { headers: { 'x-forwarded-for': '203.0.113.9' } });
    assert.deepEqual([refused.status, await refused.text()], [401, 'missing/invalid access token']);
  }
});

test('a target that goes down opens an incident, and its alert reaches a channel saved after the start', async (t) => {
  setEnv(t, 'TOVREL_SECRETS_MASTER_KEY', 'a master key');
  const receiver = await startReceiver(t);
  const { host, observe } = await startObservedHost(t);
  const { secrets, uptimeWatchdog, dashboard, audit } = observe();
  host.changeSettings({
    alerts: { channels: [{ id: 'ops', name: 'Ops', type: 'slack', enabled: true, secretRef: 'hook' }] },
  });
  secrets.set('hook', `${receiver.url}/hook`);

  const { id } = uptimeWatchdog.upsert({ name: 'web-01', kind: 'tcp', address: 'web-01', downAfter: 1 });
  await uptimeWatchdog.probe(id);
  assert.match((await receiver.received('/hook'))[0]!, /web-01 is down/);
  assert.equal(await dashboard.summary(), '1 hosts · 1 down · 1 open incident · SLOs healthy');
  host.changeSettings({ recursionLimit: 50 });
  assert.deepEqual(
    audit.ledger.list().map(({ summary }) => summary),
    ['secret set', 'secret get'],
    'other settings read no secret',
  );
});

test('a secret that goes into the vault leaves the disk at once, whenever the process ends', async (t) => {
  setEnv(t, 'TOVREL_SECRETS_MASTER_KEY', 'a master key');
  const { host, model, observe } = await startObservedHost(t);
  const { secrets } = observe();
  const value = 'correct horse battery';
  const readDisk = () =>
    globSync(`${host.chatHistory.directory}/**/*`, { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
      .join('\n');

  const [storing, thinking] = [new Pause(), new Pause()];
  model
    .expect([storing, { call: 'manage_secret', args: { action: 'set', key: 'db', value } }])
    .expect([{ call: 'manage_secret', args: { action: 'list' } }])
    .expect([thinking, 'Stored.']);
  const run = host.gateway.dispatchTask('chat', `Keep the password ${value} for me.`);
  await storing.reached;
  assert.ok(readDisk().includes(value));
  storing.release();
  await thinking.reached;
  assert.equal(secrets.get('db'), value);
  assert.ok(!readDisk().includes(value));
  thinking.release();
  await run;
  assert.ok(!readDisk().includes(value));
  assert.match(JSON.stringify(host.storedMessages('chat')), /Keep the password \[REDACTED\] for me/);
});

test("an agent run's cost is counted once, and its spans reach the ledger and the collector", async (t) => {
  const collector = await startReceiver(t);
  setEnv(t, 'OTEL_EXPORTER_OTLP_ENDPOINT', `${collector.url}/v1/metrics`);
  const settings = { cost: { modelPrices: { default: { promptPer1M: 1000, completionPer1M: 2000 } } } };
  const { host, model, observe } = await startObservedHost(t, { settings });
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { cost, spanLedger } = observe();
  const usage = { prompt: 1000, completion: 500 };
  model.expect([{ call: 'get_metrics', args: {} }, { usage }]).expect(['All is well.', { usage }]);
  await host.gateway.dispatchTask('chat', 'How are my hosts?');

  const [run] = host.ledger.listRuns();
  for (let feed = 0; feed < 2; feed++) {
    t.mock.timers.tick(60_000);
    assert.equal(cost.summarize({ at: run!.startedAt }).totalUsd, 4);
  }
  assert.equal(spanLedger.traceIds().length, 1);
  assert.equal(spanLedger.serviceStats({ service: 'llm.chat' })[0]?.spanCount, 2);
  const traces = await collector.received('/v1/traces', spanLedger.size());
  for (const body of traces) assertOtlp('traces', body);
  assert.match(traces.join(), /"tovrel-agent".*"gen_ai.usage.prompt_tokens","value":{"intValue":1000}/);
  assert.match((await collector.received('/v1/metrics'))[0]!, /^{"resourceMetrics"/);
});

test('a burst of snapshots is published at once and once more, with nothing left out', async (t) => {
  const { host, observe } = await startObservedHost(t);
  const { liveDashboard } = observe();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const monitor = host.services.resourceMonitorService;
  monitor.emitSnapshot('another:channel', { terminalId: 'ignored', timestamp: Date.now() });
  for (const terminalId of ['', 'a', 'b'])
    monitor.emitSnapshot(MONITOR_SNAPSHOT, { terminalId, timestamp: Date.now() });
  for (let pause = 0; pause < 3; pause++) {
    t.mock.timers.tick(1000);
    await setImmediate();
  }
  assert.deepEqual(
    [liveDashboard.pushes(), liveDashboard.lastState()?.hosts.map(({ host }) => host)],
    [2, ['local', 'a', 'b']],
  );
});

test('a host leaves the dashboard with its tab', async (t) => {
  const { host, directory, observe } = await startObservedHost(t);
  const { dashboard } = observe();
  const { resourceMonitorService, terminalService } = host.services;
  const terminalId = await host.openTab(directory);
  resourceMonitorService.emitSnapshot(MONITOR_SNAPSHOT, { terminalId, timestamp: Date.now() });
  const countHosts = async () => (await dashboard.state()).hosts.length;
  assert.equal(await countHosts(), 1);
  terminalService.kill(terminalId);
  assert.equal(await countHosts(), 0);
});

test('a live page that has stopped reading is let go', async (t) => {
  const { socketUrl, observe } = await startObservedHost(t);
  const { liveDashboard, incidentLedger } = observe();
  const socket = new WebSocket(socketUrl).on('error', () => {});
  t.after(() => socket.terminate());
  await once(socket, 'open');
  socket.send(JSON.stringify({ method: 'observability:liveDashboardSubscribe' }));
  await once(socket, 'message');
  socket.pause();
  incidentLedger.create({ title: 'Large', source: 'test', detectText: 'x'.repeat(2 ** 20) });
  for (let megabytes = 0; liveDashboard.subscriberCount() > 0; megabytes++) {
    assert.ok(megabytes < 128, 'The pushes pile up.');
    await liveDashboard.publish();
    await setImmediate();
  }
});

test('a reload gives the agent the example plugin as it is now', async (t) => {
  const { host, directory, observe } = await startObservedHost(t);
  setEnv(t, 'KORBACKEND_DATA_DIR', directory);
  const { pluginRegistry } = observe();
  const offered = async () => {
    await wirePlugins(host.services, pluginRegistry);
    return host.agent.listPluginTools().map(({ name }) => name);
  };
  cpSync(join(import.meta.dirname, '../../../../examples/plugins'), join(directory, 'plugins'), {
    recursive: true,
  });
  assert.deepEqual(await offered(), ['certificate_expiry']);
  writeFileSync(
    join(directory, 'plugins/certificate-expiry/index.mjs'),
    `export async function register(ctx) {
      const name = [await ctx.exec('ls'), ctx.readLedger('metrics').length, ctx.settings.models.activeProfileId].join();
      ctx.registerTool({ name, handler() {} });
    }`,
  );
  assert.deepEqual(await offered(), ['exec(ls on local),0,profile']);
});
