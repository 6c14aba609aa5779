import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, relative } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

/** Every secret of these tests holds it, and nothing else does. */
const MARK = 'hushhush';

/** A server that logs its tabs and keeps the model's raw answers. */
async function startTalkativeServer(t: TestContext, settings: object = {}) {
  const model = await startScriptedModel();
  t.after(() => model.close());
  const dataDir = temporaryDirectory(t);
  const saved = { debugMode: true, sessionLogging: { enabled: true }, ...settings };
  writeFileSync(join(dataDir, 'settings.json'), JSON.stringify(saved));
  const env = {
    KORBACKEND_MODEL: 'main',
    KORBACKEND_BASE_URL: model.baseUrl,
    KORBACKEND_API_KEY: model.apiKey,
    TOVREL_SECRETS_MASTER_KEY: `master-${MARK}`,
    TOVREL_RATE_LIMIT_BURST: '1000',
  };
  const server = await startServer(t, { dataDir, env });
  return { model, server, client: await server.connect() };
}

/** By their bytes, so that a database's write-ahead log and its freed pages count too. */
function filesHolding(directory: string, text: string): string[] {
  return readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path).includes(text))
    .map((path) => relative(directory, path));
}

test('secrets that are used, and that their receivers repeat, are in no answer, event, log or file', async (t) => {
  const asked: string[] = [];
  const receiver = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.writeHead(500).end(`Cannot POST ${url}`);
  }).listen(0, '127.0.0.1');
  await once(receiver, 'listening');
  t.after(() => receiver.close());
  const { port } = receiver.address() as AddressInfo;
  programsOnPath(t, { aws: 'echo "bad key $AWS_SECRET_ACCESS_KEY" >&2; exit 1' });

  const secrets = {
    slack: `http://127.0.0.1:${port}/hook/${MARK}`,
    teams: `no address ${MARK}`,
    webhook: `http://127.0.0.1:2/${MARK}`,
    aws: `AWS_SECRET_ACCESS_KEY=key-${MARK}`,
    smtp: `password-${MARK}`,
  };
  const types = ['slack', 'teams', 'webhook', 'smtp'];
  const smtp = { host: '127.0.0.1', port: 2, user: 'ops', from: 'a@example.org', to: ['b@example.org'] };
  const channels = types.map((type) => ({ id: type, type, secretRef: type, smtp }));
  const { model, server, client } = await startTalkativeServer(t, {
    alerts: { channels },
    oncall: { pagingChannels: channels },
    cloud: { accounts: [{ id: 'aws', provider: 'aws', accountId: '1', secretRef: 'aws' }] },
  });
  const answers: unknown[] = [];
  const ask = async (method: string, params?: object) => {
    answers.push(await client.request(method, params));
    return JSON.stringify(answers.at(-1));
  };

  for (const [key, value] of Object.entries(secrets)) await ask('observability:secretsSet', { key, value });
  assert.match(await ask('observability:secretsSet', { key: '?', value: MARK }), /invalid secret key/);
  const pageOf = (policyId: string) => ({ incidentId: 'i', policyId, title: 'Down', severity: 'sev1' });
  for (const id of types) {
    const levels = [{ targets: [{ id: 'ada@example.org', channel: id }], ackTimeoutMs: 600_000 }];
    await ask('observability:oncallRegisterPolicy', { id, levels });
    assert.match(await ask('observability:oncallPage', pageOf(id)), /"ok":false/, id);
    model.expect([{ call: 'manage_oncall', args: { action: 'page', ...pageOf(id) } }]);
  }
  assert.match(await ask('observability:cloudSync'), /bad key \[REDACTED\]/);
  model.expect([{ call: 'get_cloud_inventory', args: { action: 'sync' } }]);
  model.expect([{ call: 'manage_secret', args: { action: 'list' } }]).expect('Done.');
  await ask('agent:startTask', { sessionId: 'chat', userInput: 'Page everybody' });
  await ask('terminal:write', { terminalId: 'local-main', data: 'env; echo $((6 * 7))-done\r' });
  await client.push((payload) => JSON.stringify(payload).includes('42-done'));
  for (const name of ['secretsList', 'gitopsExport', 'dashboardState']) await ask(`observability:${name}`);
  await ask('settings:get');
  await ask('settings:export');
  await server.stop();

  assert.deepEqual(asked, [`/hook/${MARK}`, `/hook/${MARK}`]);
  assert.ok(filesHolding(server.dataDir, '42-done').includes('session-logs/local-main.log'));
  const told = { answers, pushes: client.pushes, log: server.output(), requests: model.requests };
  for (const [where, what] of Object.entries(told)) assert.ok(!JSON.stringify(what).includes(MARK), where);
  assert.deepEqual(filesHolding(server.dataDir, MARK), []);
});

test('a secret that the agent has put into the vault is in no file of the running server', async (t) => {
  const { model, server, client } = await startTalkativeServer(t);
  const value = `${MARK}-1 ${'long enough for pages of its own '.repeat(200)}${MARK}-2`;
  for (const key of ['short', 'long']) {
    const secret = key === 'long' ? value : `${MARK}-0`;
    model.expect([{ call: 'manage_secret', args: { action: 'set', key, value: secret } }]).expect('Stored.');
    await client.call('agent:startTask', { sessionId: key, userInput: `Store ${secret} as ${key}` });
  }
  assert.deepEqual(await client.call('observability:secretsHas', { key: 'long' }), { exists: true });
  await server.stop('SIGKILL');

  // The user's own message has been shown before anybody knew that it held a secret.
  const pushes = client.pushes.map((push) => JSON.stringify(push)).filter((push) => push.includes(MARK));
  assert.deepEqual(
    pushes.filter((push) => !push.includes(`Store ${MARK}`)),
    [],
  );
  assert.ok(!server.output().includes(MARK));
  assert.notDeepEqual(filesHolding(server.dataDir, 'Store [REDACTED] as long'), []);
  assert.deepEqual(filesHolding(server.dataDir, MARK), []);
});
