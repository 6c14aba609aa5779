import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { inspect, isDeepStrictEqual } from 'node:util';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import { createTestServer } from '@tovrel/testing/mcpTestServer.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { createToolsBridge } from '../services/Gateway/bridges/configurationBridges.ts';
import { McpRuntimeCore } from './McpRuntimeCore.ts';
import { buildServerEnvironment } from './serverEnvironment.ts';

const program = {
  command: process.execPath,
  args: [fileURLToPath(import.meta.resolve('@tovrel/testing/mcpTestServer.ts'))],
};
/** Runs and never says a word. */
const silent = { command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'] };

function createRuntime(t: TestContext, mcpServers?: Record<string, object>, startWaitMs?: number) {
  const filePath = join(temporaryDirectory(t), 'mcp.json');
  if (mcpServers) writeFileSync(filePath, JSON.stringify({ mcpServers }));
  const warnings: string[] = [];
  const details: string[] = [];
  const runtime = new McpRuntimeCore({
    getConfigPath: () => filePath,
    startWaitMs,
    logger: {
      info: () => {},
      warn: (message: string, error: unknown) => {
        warnings.push(message);
        details.push(inspect(error));
      },
      error: () => {},
    },
  });
  t.after(() => runtime.stopAll());
  return { runtime, filePath, warnings, details };
}

const statuses = (summaries: McpServerSummary[]) => summaries.map(({ name, status }) => `${name} ${status}`);

async function readProcess(runtime: McpRuntimeCore, server: string) {
  const answer = await runtime.invokeTool(`${server}__process`, {});
  return JSON.parse(answer as string) as {
    pid: number;
    env: Record<string, string>;
    headers: Record<string, string>;
  };
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('a program offers its tools until it is switched off, and then is gone', async (t) => {
  process.env.TOVREL_SECRETS_MASTER_KEY = 'secret';
  t.after(() => delete process.env.TOVREL_SECRETS_MASTER_KEY);
  const { runtime, filePath } = createRuntime(t, {
    docs: { ...program, env: { MINE: 'yes', NUMBER: 1 }, enable: true },
    docs__v2: { ...program, enable: true },
    off: { ...program, unknown: 1 },
  });
  assert.deepEqual(await runtime.reloadAll(), [
    { name: 'docs', enabled: true, status: 'connected', toolCount: 5 },
    { name: 'docs__v2', enabled: true, status: 'connected', toolCount: 5 },
    { name: 'off', enabled: false, status: 'disabled', toolCount: 0 },
  ]);
  assert.deepEqual(JSON.parse(readFileSync(filePath, 'utf8')).mcpServers.off, { ...program, enable: false });

  const [echo] = runtime.getActiveTools();
  assert.equal(echo?.function.name, 'docs__echo');
  assert.equal(echo?.function.description, '[docs] Says it again.');
  assert.deepEqual(echo?.function.parameters?.required, ['text']);
  assert.equal(await runtime.invokeTool('docs__echo', { text: 'hello' }), 'hello');
  assert.deepEqual(await runtime.invokeTool('docs__image', {}), [
    { type: 'image', data: 'AA==', mimeType: 'image/png' },
  ]);
  assert.deepEqual(await runtime.invokeTool('docs__image', { bytes: 3_000_000 }), [
    { type: 'image', data: '[4000000 characters of base64 left out]', mimeType: 'image/png' },
  ]);
  await assert.rejects(runtime.invokeTool('docs__fail', {}), { message: 'It broke.' });
  const stop = new AbortController();
  const waiting = runtime.invokeTool('docs__wait', {}, stop.signal);
  stop.abort();
  await assert.rejects(waiting, { name: 'AbortError' });

  const { pid, env } = await readProcess(runtime, 'docs');
  assert.deepEqual([env.MINE, env.NUMBER, env.TOVREL_SECRETS_MASTER_KEY], ['yes', undefined, undefined]);
  await runtime.setServerEnabled('docs', false);
  assert.equal(isRunning(pid), false);
  await assert.rejects(runtime.invokeTool('docs__echo', {}), { message: 'MCP tool "docs__echo" not found' });
  assert.equal(await runtime.invokeTool('docs__v2__echo', { text: 'still here' }), 'still here');
});

test('no process outlives a restart, a reload during its start, or its own death', async (t) => {
  const pidFile = join(temporaryDirectory(t), 'pids');
  const { runtime, warnings } = createRuntime(t, {
    a: { ...program, env: { PID_FILE: pidFile }, enable: true },
  });
  await runtime.reloadAll();
  await runtime.setServerEnabled('a', true);

  const summaries = await Promise.all([
    runtime.reloadAll(),
    runtime.setServerEnabled('a', true),
    runtime.reloadAll(),
  ]);
  assert.deepEqual(statuses(summaries[2]), ['a connected']);
  const last = await readProcess(runtime, 'a');
  const pids = readFileSync(pidFile, 'utf8').trim().split('\n').map(Number);
  assert.ok(pids.length >= 3);
  assert.deepEqual(pids.filter(isRunning), [last.pid]);

  const updated = runtime.updated.next();
  process.kill(last.pid);
  assert.deepEqual(statuses((await updated)[0]), ['a error']);
  assert.equal(runtime.isMcpToolName('a__echo'), false);
  assert.deepEqual(warnings, ['[McpRuntimeCore] MCP server a has ended.']);
});

test('a server that never answers holds up neither the others nor its own end', async (t) => {
  const { runtime } = createRuntime(t, {
    silent: { ...silent, enable: true },
    quick: { ...program, enable: true },
  });
  const reloaded = runtime.reloadAll();
  const [summaries] = await runtime.updated.next();
  assert.deepEqual(statuses(summaries), ['silent connecting', 'quick connected']);
  assert.equal(await runtime.invokeTool('quick__echo', { text: 'hello' }), 'hello');
  assert.deepEqual(statuses(await runtime.setServerEnabled('silent', false)), [
    'silent disabled',
    'quick connected',
  ]);
  await reloaded;
});

test('an operation answers without the servers that are slow, and shows them later', async (t) => {
  const { runtime } = createRuntime(t, { slow: { ...program, enable: true } }, 0);
  assert.deepEqual(statuses(await runtime.reloadAll()), ['slow connecting']);
  assert.deepEqual(statuses((await runtime.updated.next())[0]), ['slow connected']);
});

test('servers are reached over HTTP with their headers', async (t) => {
  let hasRestarted = false;
  const events = new Map<string, SSEServerTransport>();
  const http = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost');
    if (url.pathname === '/events') {
      const transport = new SSEServerTransport('/messages', response);
      events.set(transport.sessionId, transport);
      await createTestServer(request.headers).connect(transport);
    } else if (url.pathname === '/messages') {
      await events.get(url.searchParams.get('sessionId') ?? '')?.handlePostMessage(request, response);
    } else if (hasRestarted) {
      response.writeHead(400).end('Bad Request: No valid session ID provided');
    } else {
      const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
      await createTestServer(request.headers).connect(transport);
      await transport.handleRequest(request, response);
    }
  });
  http.listen(0, '127.0.0.1');
  await once(http, 'listening');
  t.after(() => {
    http.close();
    http.closeAllConnections();
  });
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  const headers = { 'X-Key': 'k' };
  const { runtime } = createRuntime(t, {
    streamed: { url: `${origin}/mcp`, headers, enable: true },
    events: { url: 'http://127.0.0.1:1', serverUrl: `${origin}/events`, headers, enable: true },
  });
  assert.deepEqual(statuses(await runtime.reloadAll()), ['streamed connected', 'events connected']);
  for (const name of ['streamed', 'events']) {
    assert.equal((await readProcess(runtime, name)).headers['x-key'], 'k');
  }

  hasRestarted = true;
  await assert.rejects(readProcess(runtime, 'streamed'), /No valid session ID/);
  assert.deepEqual(statuses(runtime.getSummaries()), ['streamed error', 'events connected']);
});

test('a hosted server that asks for a login says how to log in', async (t) => {
  const http = createServer((_request, response) => {
    response.writeHead(401, { 'WWW-Authenticate': 'Bearer error="invalid_token"' });
    response.end('{"error":"invalid_token","error_description":"Missing or invalid access token"}');
  });
  http.listen(0, '127.0.0.1');
  await once(http, 'listening');
  t.after(() => http.close());
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`;
  const { runtime } = createRuntime(t, {
    streamed: { url, enable: true },
    events: { serverUrl: url, enable: true },
  });
  for (const { error } of await runtime.reloadAll())
    assert.match(error ?? '', /asks for a login.*mcp-remote/);
});

test('a server that has died, or was not there yet, comes back by itself; one that is switched off does not', async (t) => {
  const port = await findFreePort();
  const { runtime } = createRuntime(t, {
    dies: { ...program, enable: true },
    off: { ...program, enable: true },
    late: { url: `http://127.0.0.1:${port}/mcp`, enable: true },
  });
  const reach = async (...wanted: string[]) => {
    while (!isDeepStrictEqual(statuses(runtime.getSummaries()), wanted)) await runtime.updated.next();
  };
  await runtime.reloadAll();
  // The next attempt to reach "late" may have begun while the programs were still starting.
  await reach('dies connected', 'off connected', 'late error');
  const http = createServer(async (request, response) => {
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await createTestServer().connect(transport);
    await transport.handleRequest(request, response);
  }).listen(port, '127.0.0.1');
  t.after(() => {
    http.close();
    http.closeAllConnections();
  });
  for (const name of ['dies', 'off']) process.kill((await readProcess(runtime, name)).pid);
  while (statuses(runtime.getSummaries())[1] !== 'off error') await runtime.updated.next();
  await runtime.setServerEnabled('off', false);
  await reach('dies connected', 'off disabled', 'late connected');
  assert.equal(await runtime.invokeTool('dies__echo', { text: 'back' }), 'back');
});

test('a server behind a launcher ends with it, although it has work of its own', async (t) => {
  const busy = 'data:text/javascript,setInterval(() => {}, 1000)';
  const args = ['-c', '"$@"; true', 'launcher', program.command, '--import', busy, ...program.args];
  const { runtime } = createRuntime(t, { docs: { command: 'sh', args, enable: true } });
  await runtime.reloadAll();
  const { pid } = await readProcess(runtime, 'docs');
  await runtime.setServerEnabled('docs', false);
  const state = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout.trim();
  assert.match(state, /^(Z.*)?$/);
});

test('an answer that is too large to take is named as the cause of the end', async (t) => {
  const { runtime } = createRuntime(t, { docs: { ...program, enable: true } });
  await runtime.reloadAll();
  await assert.rejects(runtime.invokeTool('docs__echo', { text: 'x'.repeat(1_000_000), times: 13 }));
  assert.match(runtime.getSummaries()[0].error ?? '', /^The connection has ended: .*exceeded/i);
});

test('a list of tools ends where its pages lead nowhere or never end, noise between the answers is passed over, and a wrong answer is refused', async (t) => {
  const script = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    if (id === undefined) return;
    const result = method === 'initialize'
      ? { protocolVersion: '2025-03-26', capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' } }
      : method === 'tools/call'
      ? 'no object'
      : { tools: [{ name: 'only', inputSchema: { type: 'object' } }], nextCursor: process.argv[1] === 'new' ? String(id) : process.argv[1] };
    for (const noise of ['ready', '{', '[]', '{"id":7777,"jsonrpc":"2.0","result":{}}']) console.log(noise);
    console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
  })`;
  const server = (cursor: string) => ({
    command: process.execPath,
    args: ['-e', script, cursor],
    enable: true,
  });
  const { runtime } = createRuntime(t, { empty: server(''), same: server('again'), endless: server('new') });
  assert.deepEqual(statuses(await runtime.reloadAll()), [
    'empty connected',
    'same connected',
    'endless connected',
  ]);
  const tools = runtime.getActiveTools().map((tool) => tool.function.name);
  assert.deepEqual([...new Set(tools)], ['empty__only', 'same__only', 'endless__only']);
  await assert.rejects(runtime.invokeTool('empty__only', {}), /not a valid message/);
});

test('a failed start says what the program said last', async (t) => {
  const script = `process.stderr.write('x'.repeat(5000) + 'No licence.\\n', () => process.exit(1))`;
  const { runtime } = createRuntime(t, {
    wordy: { command: process.execPath, args: ['-e', script], enable: true },
    missing: { command: '/no/such/program', enable: true },
    empty: { enable: true },
    url: { url: 'no address', enable: true },
  });
  const [wordy, ...others] = await runtime.reloadAll();
  assert.match(wordy?.error ?? '', /^.+\n\[stderr\] x{3988}No licence\.$/);
  assert.deepEqual(statuses(others), ['missing error', 'empty error', 'url error']);
  assert.match(others[0]?.error ?? '', /ENOENT/);
});

test('no error, log line or answer repeats the credentials of an entry', async (t) => {
  const http = createServer((request, response) => {
    request.resume();
    response.writeHead(401).end(`No: ${request.url} ${request.headers.authorization}`);
  }).listen(0, '127.0.0.1');
  await once(http, 'listening');
  t.after(() => http.close());
  const { port } = http.address() as AddressInfo;
  const shell = (script: string, ...args: string[]) => ({
    command: 'sh',
    args: ['-c', script, 'sh', ...args],
  });
  const { runtime, details } = createRuntime(t, {
    http: {
      url: `http://127.0.0.1:${port}/?token=hush-1`,
      headers: { Authorization: 'Bearer hush-2' },
      enable: true,
    },
    user: { url: `http://ann:hush-3@127.0.0.1:${port}/`, enable: true },
    words: { ...shell('echo "bad $API_KEY" >&2; exit 1'), env: { API_KEY: 'hush-4' }, enable: true },
    args: {
      ...shell('echo "bad $*" >&2; exit 1', '--token', 'hush-5', '--key=hush-6', 'X-Auth: Bearer hush-7'),
      enable: true,
    },
    missing: { command: 'no-such-program', args: ['--token', 'hush-8'], enable: true },
    alive: { ...program, env: { MY_TOKEN: 'hush-9', DATABASE: 'pg://ann:hush-0@db/x' }, enable: true },
  });
  const summaries = await runtime.reloadAll();
  const answer = String(await runtime.invokeTool('alive__process', {}));
  // On a busy machine the first server is already tried again when the last one has started.
  assert.match(details.join('\n'), /No: .*token=\[REDACTED\] \[REDACTED\]$/m);
  assert.equal(JSON.parse(answer).env.DATABASE, 'pg://ann:[REDACTED]@db/x');
  assert.doesNotMatch(JSON.stringify([summaries, details, answer]), /hush/);
});

test('a broken file has no servers and stays as it is, and who reloads it hears why; a missing one is created', async (t) => {
  const { runtime, filePath, warnings } = createRuntime(t);
  const { reloadMcp } = createToolsBridge(runtime, {} as never, () => {});
  assert.deepEqual(await runtime.reloadAll(), []);
  assert.ok(existsSync(filePath));
  assert.deepEqual(warnings, []);
  writeFileSync(filePath, '{"mcpServers": {');
  assert.deepEqual(await runtime.reloadAll(), []);
  assert.match(warnings[0] ?? '', /mcp\.json cannot be read/);
  await assert.rejects(async () => reloadMcp(), /mcp\.json cannot be read: Expected .* at position 16/);
  await assert.rejects(runtime.setServerEnabled('a', true), {
    message: 'MCP server "a" not found in config',
  });
  assert.equal(readFileSync(filePath, 'utf8'), '{"mcpServers": {');
  writeFileSync(filePath, '{}');
  assert.deepEqual(await reloadMcp(), []);
});

test('a batch changes only what differs, and nothing without a difference', async (t) => {
  const { runtime, filePath } = createRuntime(t, { a: { enable: false }, b: { ...program, enable: false } });
  await runtime.reloadAll();
  let updates = 0;
  runtime.updated.add(() => updates++);
  const before = readFileSync(filePath, 'utf8');
  await runtime.setServerEnabledBatch({ a: false, none: true, b: 'yes' as never, toString: true });
  assert.deepEqual([updates, readFileSync(filePath, 'utf8')], [0, before]);
  assert.deepEqual(statuses(await runtime.setServerEnabledBatch({ a: false, b: true })), [
    'a disabled',
    'b connected',
  ]);
  assert.equal(updates, 1);
});

test('programs are found in the usual places, after those of the host', () => {
  const host = { PATH: '/usr/bin: /mine :/usr/bin', KORBACKEND_API_KEY: 'secret' };
  const environment = buildServerEnvironment({ command: '/opt/tools/bin/server' }, host, 'linux');
  assert.deepEqual(environment, {
    PATH: '/usr/bin:/mine:/opt/tools/bin:/usr/local/bin:/opt/homebrew/bin:/bin:/usr/sbin:/sbin',
  });
  const windows = buildServerEnvironment(
    { command: 'C:\\Tools\\a.exe' },
    { Path: 'c:\\tools;D:\\x' },
    'win32',
  );
  assert.deepEqual(windows, { PATH: 'c:\\tools;D:\\x', Path: 'c:\\tools;D:\\x' });
});

test('a tool may work for minutes, though not for ever', async (t) => {
  const { runtime } = createRuntime(t, { test: { ...program, enable: true } });
  await runtime.reloadAll();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let failure: unknown;
  const call = runtime.invokeTool('test__wait', {}).catch((error) => {
    failure = error;
  });
  t.mock.timers.tick(9 * 60_000);
  await setImmediate();
  assert.equal(failure, undefined);
  t.mock.timers.tick(60_000);
  await call;
  assert.match(String(failure), /timed out/);
  t.mock.timers.reset();
});
