import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, relative } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { createServer as createTlsServer } from 'node:tls';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { Pause, startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

/** Every secret of these tests holds it, and nothing else does. */
const MARK = 'hushhush';

/** A server that logs its tabs and keeps the model's raw answers. */
async function startTalkativeServer(t: TestContext, settings: object = {}, moreEnv: NodeJS.ProcessEnv = {}) {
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
    ...moreEnv,
  };
  const server = await startServer(t, { dataDir, env });
  return { model, server, client: await server.connect() };
}

/** Refuses every password, and repeats it as it came and decoded. */
async function startTalkativeMailServer(t: TestContext) {
  const certificate = await createCertificate('127.0.0.1');
  const certificateFile = join(temporaryDirectory(t), 'certificate.pem');
  writeFileSync(certificateFile, certificate.cert);
  const server = createTlsServer(certificate, (socket) => {
    const replies = ['250-hello\r\n250 AUTH LOGIN', '334 user', '334 password'];
    socket.write('220 ready\r\n');
    createInterface(socket)
      .on('line', (line) => socket.write(`${replies.shift() ?? `535 not ${line} (${atob(line)})`}\r\n`))
      .on('error', () => {});
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  return { port: (server.address() as AddressInfo).port, certificateFile };
}

/** A value of `NODE_OPTIONS` that leads requests for Telegram, whose address no setting changes, to a port here. */
function divertTelegram(port: number): string {
  const code = `const { fetch } = globalThis;
    globalThis.fetch = (url, init) =>
      fetch(String(url).replace('https://api.telegram.org', 'http://127.0.0.1:${port}'), init);`;
  return `--import=data:text/javascript,${encodeURIComponent(code)}`;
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
    // A proxy's error page escapes the address that it repeats.
    response.writeHead(500).end(`Cannot POST ${url.replace(':', '%3A')}`);
  }).listen(0, '127.0.0.1');
  await once(receiver, 'listening');
  t.after(() => receiver.close());
  const { port } = receiver.address() as AddressInfo;
  const mail = await startTalkativeMailServer(t);
  programsOnPath(t, { aws: 'echo "bad key $AWS_SECRET_ACCESS_KEY" >&2; exit 1' });

  const secrets = {
    slack: `http://127.0.0.1:${port}/hook/${MARK}`,
    teams: `no address ${MARK}`,
    webhook: `http://127.0.0.1:2/${MARK}`,
    aws: `AWS_SECRET_ACCESS_KEY=key-${MARK}`,
    smtp: `password-${MARK}`,
    telegram: `123456:AAE-${MARK}_0123456789abcdefghijkl`,
  };
  const types = ['slack', 'teams', 'webhook', 'smtp', 'telegram'];
  const smtp = {
    host: '127.0.0.1',
    port: mail.port,
    secure: true,
    user: 'ops',
    from: 'a@example.org',
    to: ['b@example.org'],
  };
  const channels = types.map((type) => ({ id: type, type, secretRef: type, smtp, chatId: '7' }));
  const { model, server, client } = await startTalkativeServer(
    t,
    {
      alerts: { channels },
      oncall: { pagingChannels: channels },
      cloud: { accounts: [{ id: 'aws', provider: 'aws', accountId: '1', secretRef: 'aws' }] },
    },
    { NODE_EXTRA_CA_CERTS: mail.certificateFile, NODE_OPTIONS: divertTelegram(port) },
  );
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

  const paths = [`/hook/${MARK}`, `/bot${secrets.telegram}/sendMessage`];
  assert.deepEqual(asked, [...paths, ...paths]);
  assert.match(JSON.stringify(answers), /AUTH LOGIN failed: 535 not .*telegram page 500: Cannot POST/);
  assert.ok(filesHolding(server.dataDir, '42-done').includes('session-logs/local-main.log'));
  const told = { answers, pushes: client.pushes, log: server.output(), requests: model.requests };
  for (const secret of [MARK, btoa(secrets.smtp)]) {
    for (const [where, what] of Object.entries(told))
      assert.ok(!JSON.stringify(what).includes(secret), where);
    assert.deepEqual(filesHolding(server.dataDir, secret), []);
  }
});

test('a secret that the agent has put into the vault is in no file of the running server', async (t) => {
  const { model, server, client } = await startTalkativeServer(t);
  const value = `${MARK}-1 ${'long enough for pages of its own '.repeat(200)}${MARK}-2`;
  for (const key of ['short', 'long']) {
    const secret = key === 'long' ? value : `${MARK}-0`;
    model.expect([{ call: 'manage_secret', args: { action: 'set', key, value: secret } }]).expect('Stored.');
    await client.call('agent:startTask', { sessionId: key, userInput: `Store ${secret} as ${key}` });
  }
  // Models end a key with the line feed that its file has, wherever the user's text ended.
  const lines = [1, 2, 3].map((line) => `${MARK}, line ${line}`);
  model
    .expect([
      { call: 'manage_secret', args: { action: 'set', key: 'lines', value: `${lines.join('\n')}\n` } },
    ])
    .expect('Stored.');
  await client.call('agent:startTask', { sessionId: 'lines', userInput: `Store ${lines.join('\r\n')}` });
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

test('a secret that a chat puts into the vault leaves the branches of the chat too, also one that is at work', async (t) => {
  const { model, server, client } = await startTalkativeServer(t);
  const ask = (sessionId: string, userInput: string) =>
    client.call('agent:startTask', { sessionId, userInput });
  model.expect('Noted.');
  await ask('chat', `The key is ${MARK}-1`);
  const [, answer] = (await client.call('agent:getUiMessages', { id: 'chat' })) as UiMessage[];
  const place = { sessionId: 'chat', messageId: answer!.backendMessageId };
  const branch = (await client.call('agent:branchFromMessage', place)) as { sessionId: string };
  const working = new Pause();
  model.expect([working, 'Done.'], { session: 'Use it' });
  const run = ask(branch.sessionId, 'Use it');
  await working.reached;

  const args = { action: 'set', key: 'key', value: `${MARK}-1` };
  model.expect([{ call: 'manage_secret', args }]).expect('Stored.');
  await ask('chat', 'Store it');
  working.release();
  await run;
  model.expect('I do not know it any more.');
  await ask(branch.sessionId, 'What is the key?');
  assert.match(JSON.stringify(model.mainRequests.at(-1)), /The key is \[REDACTED\]/);
  assert.doesNotMatch(JSON.stringify(model.mainRequests.at(-1)), new RegExp(MARK));
  await server.stop('SIGKILL');
  assert.deepEqual(filesHolding(server.dataDir, MARK), []);
});
