import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { lacks } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { startServer } from '@tovrel/testing/startServer.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { WebSocket } from 'ws';

const GUIDE = readFileSync(join(import.meta.dirname, '../../../docs/server.md'), 'utf8');

/** The lines that the guide gives its readers for this proxy. */
function documented(proxy: string): string {
  return new RegExp(`\`\`\`${proxy}\n(.*?)\`\`\``, 's').exec(GUIDE)![1]!;
}

const UPGRADE = 'proxy_http_version 1.1; proxy_set_header Upgrade $http_upgrade; proxy_set_header Connection';
const PASS = 'proxy_pass http://127.0.0.1:17888;';

/** What people put in front of the server, each as it serves one port. */
const NGINX = {
  documented: documented('nginx'),
  plain: `location / { ${PASS} }`,
  'with the usual lines for WebSockets': `location / { ${PASS} proxy_set_header Host $host; ${UPGRADE} "upgrade"; }`,
  'with those lines and no name': `location / { ${PASS} ${UPGRADE} "upgrade"; }`,
  'with the newer ones and no name': `location / { ${PASS} ${UPGRADE} $connection_upgrade; }`,
};
const HAPROXY = {
  documented: documented('haproxy'),
  plain: 'backend tovrel\n  mode http\n  server tovrel 127.0.0.1:17888\n',
  'with bare TCP': 'backend tovrel\n  mode tcp\n  server tovrel 127.0.0.1:17888\n',
};

const nginxConfig = (lines: string, port: number) => `
daemon off; pid nginx.pid; error_log stderr;
events {}
http {
  access_log off;
  client_body_temp_path tmp; proxy_temp_path tmp; fastcgi_temp_path tmp; uwsgi_temp_path tmp; scgi_temp_path tmp;
  map $http_upgrade $connection_upgrade { default upgrade; '' close; }
  server { listen 127.0.0.1:${port}; ${lines} }
}`;
const haproxyConfig = (lines: string, port: number) => `
defaults
  mode ${/mode (\w+)/.exec(lines)![1]}
  timeout connect 5s
  timeout client 50s
  timeout server 50s
frontend port
  bind 127.0.0.1:${port}
  default_backend tovrel
${lines}`;

const PROXIES = [
  { name: 'nginx', set: NGINX, config: nginxConfig, args: ['-e', 'stderr', '-p', '.', '-c'] },
  { name: 'haproxy', set: HAPROXY, config: haproxyConfig, args: ['-f'] },
];

/** Answers what ends the proxy again. */
async function startProxy(t: TestContext, program: string, args: string[], config: string, port: number) {
  const cwd = temporaryDirectory(t);
  writeFileSync(join(cwd, 'proxy.conf'), config);
  const proxy = spawn(program, [...args, 'proxy.conf'], { cwd, stdio: 'inherit' });
  const exited = once(proxy, 'exit');
  const stop = () => {
    proxy.kill();
    return exited;
  };
  while (true) {
    assert.equal(proxy.exitCode, null, `${program} does not start.`);
    const socket = connect(port, '127.0.0.1');
    const isOpen = await once(socket, 'connect').then(
      () => true,
      () => false,
    );
    socket.destroy();
    if (isOpen) return stop;
    await setTimeout(20);
  }
}

/** How the server answers a request, and whether it lets a WebSocket in. */
async function tryIn(port: number, headers: Record<string, string>) {
  const url = `127.0.0.1:${port}`;
  const socket = new WebSocket(`ws://${url}/`, { headers });
  const isIn = new Promise<boolean>((resolve) => {
    socket.on('open', () => socket.send('{"id":1,"method":"gateway:ping"}'));
    socket.on('message', () => resolve(true));
    socket.on('close', () => resolve(false));
    socket.on('error', () => resolve(false));
  });
  const response = new Promise<number>((resolve, reject) => {
    const { host = url, ...others } = headers;
    const lines = Object.entries({ Host: host, ...others }).map(([name, value]) => `${name}: ${value}\r\n`);
    const client = connect(port, '127.0.0.1', () =>
      client.write(`GET /api/v1/methods HTTP/1.1\r\n${lines.join('')}\r\n`),
    );
    client.once('data', (data) => {
      client.destroy();
      resolve(Number(String(data).split(' ')[1]));
    });
    client.once('error', reject);
  });
  const answer = { status: await response, isIn: await isIn };
  socket.terminate();
  return answer;
}

for (const { name, set, config, args } of PROXIES) {
  test(`whoever comes through ${name} needs a token, however that is set up`, {
    skip: lacks(name),
  }, async (t) => {
    const server = await startServer(t);
    const serverPort = new URL(server.url).port;
    const createToken = join(import.meta.dirname, 'createToken.ts');
    const env = { KORBACKEND_DATA_DIR: server.dataDir };
    const stdout = execFileSync(process.execPath, [createToken, 'laptop'], { env, encoding: 'utf8' });
    const authorization = `Bearer ${stdout.trim().split('\n').at(-1)}`;
    for (const [how, lines] of Object.entries(set)) {
      const port = await findFreePort();
      const proxied = config(lines, port).replaceAll('17888', serverPort);
      const stop = await startProxy(t, name, args, proxied, port);
      try {
        // Whoever calls himself so is believed where the proxy says nothing.
        const host = how === 'documented' ? 'localhost' : '192.0.2.7';
        // By itself, nginx relays no WebSocket.
        const isIn = !(name === 'nginx' && how === 'plain');
        assert.deepEqual(await tryIn(port, { host }), { status: 401, isIn: false }, how);
        assert.deepEqual(await tryIn(port, { host, authorization }), { status: 200, isIn }, how);
      } finally {
        await stop();
      }
    }
  });
}
