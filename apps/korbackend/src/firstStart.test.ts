import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { chownSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { startScriptedModel } from '@tovrel/testing/model/scriptedModel.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { type StartedServer, startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

function run(program: string, args: string[], env: NodeJS.ProcessEnv) {
  return promisify(execFile)(process.execPath, [join(import.meta.dirname, program), ...args], { env });
}

const portOf = ({ url }: StartedServer) => ({ KORBACKEND_WS_PORT: new URL(url).port });

test('a key that comes with the second start goes to the address that comes with it, and to no other', async (t) => {
  const [model, stranger] = await Promise.all([startScriptedModel(), startScriptedModel()]);
  t.after(() => Promise.all([model.close(), stranger.close()]));
  const dataDir = temporaryDirectory(t);
  await (await startServer(t, { dataDir, env: { KORBACKEND_MODEL: 'm' } })).stop();
  const env = { KORBACKEND_MODEL: 'm', KORBACKEND_API_KEY: model.apiKey, KORBACKEND_BASE_URL: model.baseUrl };
  const server = await startServer(t, { dataDir, env });

  model.expect('All is well.');
  assert.match((await run('ask.ts', ['How is it?'], portOf(server))).stdout, /All is well/);
  model.expect([{ status: 400, error: { message: 'no such model' } }]);
  await assert.rejects(run('ask.ts', ['And now?'], portOf(server)), { code: 1, stderr: /no such model/ });

  const client = await server.connect();
  const [masked] = (await client.call<BackendSettings>('settings:get')).models.items;
  await client.call('models:probe', { model: { ...masked, baseUrl: stranger.baseUrl } });
  assert.deepEqual(stranger.requests, []);
  await server.stop();

  const corrected = await startServer(t, { dataDir, env: { ...env, KORBACKEND_API_KEY: 'another' } });
  await corrected.printed('Ignored: KORBACKEND_API_KEY.');
  assert.match(corrected.output(), /Ignored: KORBACKEND_API_KEY\. .*settings\.json/);
});

test('options that nobody knows are refused, and variables named', async (t) => {
  const KORBACKEND_DATA_DIR = join(temporaryDirectory(t), 'data');
  const cases: [program: string, args: string[], stderr: RegExp][] = [
    ['createToken.ts', ['--list'], /no option "--list"[\s\S]*Usage: npm run token/],
    ['ask.ts', ['--port', '80', 'How is it?'], /Usage: npm run ask/],
    ['../../../scripts/chooseHost.mjs', ['--server', '--port', '80'], /no option "--port 80"/],
  ];
  for (const [program, args, stderr] of cases)
    await assert.rejects(run(program, args, { KORBACKEND_DATA_DIR }), { code: 1, stdout: '', stderr });
  assert.ok(!existsSync(KORBACKEND_DATA_DIR));
  const server = await startServer(t, { env: { KORBACKEND_PORT: '80' } });
  assert.match(server.output(), /Ignored: KORBACKEND_PORT\./);
});

test('a taken port ends the start with one line, before anything is stored', async (t) => {
  const KORBACKEND_DATA_DIR = join(temporaryDirectory(t), 'data');
  const env = { ...portOf(await startServer(t)), KORBACKEND_DATA_DIR };
  await assert.rejects(run('main.ts', [], env), {
    code: 1,
    stdout: '',
    stderr: /^[^\n]*is taken[^\n]*KORBACKEND_WS_PORT[^\n]*\n$/,
  });
  assert.ok(!existsSync(KORBACKEND_DATA_DIR));
});

test('a data directory or an address that cannot be used ends the start with one line that names its variable', async (t) => {
  const { dataDir } = await startServer(t);
  const cases: [NodeJS.ProcessEnv, RegExp][] = [
    [{ KORBACKEND_DATA_DIR: dataDir }, /^.*in use by another Tovrel\. KORBACKEND_DATA_DIR.*\n$/],
    [
      { KORBACKEND_DATA_DIR: join(dataDir, 'settings.json', 'x') },
      /^.*cannot be written.*KORBACKEND_DATA_DIR.*\n$/,
    ],
    [{ KORBACKEND_WS_HOST: '203.0.113.7' }, /^.*Cannot listen on 203\.0\.113\.7.*KORBACKEND_WS_HOST.*\n$/],
  ];
  for (const [env, stderr] of cases) {
    const place = {
      KORBACKEND_DATA_DIR: temporaryDirectory(t),
      KORBACKEND_WS_PORT: String(await findFreePort()),
    };
    await assert.rejects(run('main.ts', [], { ...place, ...env }), { code: 1, stdout: '', stderr });
  }
});

test('a database that cannot be opened is named, and left as it is', async (t) => {
  for (const [name, stderr] of [
    [
      'korvash-history',
      /The history .*korvash-history\.sqlite cannot be opened: file is not a database\. Move it away/,
    ],
    ['korvash-agent-runs', /The run ledger .*korvash-agent-runs\.sqlite cannot be opened/],
    ['korvash-changes', /The change ledger .*korvash-changes\.sqlite cannot be opened/],
  ] as const) {
    const KORBACKEND_DATA_DIR = temporaryDirectory(t);
    const database = join(KORBACKEND_DATA_DIR, `${name}.sqlite`);
    writeFileSync(database, 'no database');
    const env = { KORBACKEND_DATA_DIR, KORBACKEND_WS_PORT: String(await findFreePort()) };
    await assert.rejects(run('main.ts', [], env), { code: 1, stderr });
    assert.equal(readFileSync(database, 'utf8'), 'no database');
  }
});

test('a new data directory is its owner’s alone', async (t) => {
  const directory = temporaryDirectory(t);
  await startServer(t, { env: { KORBACKEND_DATA_DIR: join(directory, 'server') } });
  await run('createToken.ts', ['laptop'], { KORBACKEND_DATA_DIR: join(directory, 'token') });
  for (const name of ['server', 'token']) assert.equal(statSync(join(directory, name)).mode & 0o777, 0o700);
});

test('a token that root makes leaves the file to the user of the server', async (t) => {
  const KORBACKEND_DATA_DIR = temporaryDirectory(t);
  const user = process.getuid!() || 65_534;
  chownSync(KORBACKEND_DATA_DIR, user, process.getgid!());
  await run('createToken.ts', ['laptop'], { KORBACKEND_DATA_DIR });
  assert.equal(statSync(join(KORBACKEND_DATA_DIR, 'access-tokens.json')).uid, user);
});

test('shells have a home, also when a service manager gives the server none', async (t) => {
  const shell = join(temporaryDirectory(t), 'shell');
  writeFileSync(shell, '#!/bin/sh\nread line; echo "home=$HOME;"; read line\n', { mode: 0o700 });
  const server = await startServer(t, { env: { HOME: undefined, KORBACKEND_TERMINAL_SHELL: shell } });
  const client = await server.connect();
  await client.call('terminal:write', { terminalId: 'local-main', data: '\n' });
  const { data } = await client.push<{ data: string }>((output) => /home=.*;/.test(output?.data));
  assert.match(data, new RegExp(`home=${userInfo().homedir};`));
});
