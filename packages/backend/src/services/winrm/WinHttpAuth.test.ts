import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { promisify } from 'node:util';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { startWsmanServer, type WsmanServer } from '@tovrel/testing/wsman/wsmanServer.ts';
import { WinHttpAuth, type WinHttpOptions } from './WinHttpAuth.ts';

/** The host has no such shell, which it says only to those whom it lets in. */
const DELETE = '<Envelope><Action>Delete</Action><Selector Name="ShellId">1</Selector></Envelope>';
const LET_IN = 500;

function connect(server: WsmanServer, changes: Partial<WinHttpOptions> = {}): WinHttpAuth {
  const { host, port, user, password } = server;
  return new WinHttpAuth({ host, port, username: user, password, transport: 'http', ...changes });
}

test('the test host and another NTLM client agree on who is who', async (t) => {
  const { host, port, user, password } = await startWsmanServer(t);
  const post = async (login: string) => {
    const url = `http://${host}:${port}/wsman`;
    const { stdout } = await promisify(execFile)('curl', [
      ...['--silent', '--ntlm', '--user', login, '--data', DELETE],
      ...['--output', '/dev/null', '--write-out', '%{http_code}', url],
    ]);
    return Number(stdout);
  };
  assert.equal(await post(`${user}:${password}`), LET_IN);
  assert.equal(await post(`OTHER\\${user}:${password}`), LET_IN);
  assert.equal(await post(`${user}:${password}!`), 401);
});

test('every scheme and form of the user name is let in, and a wrong password is not', async (t) => {
  const server = await startWsmanServer(t);
  const cases: [changes: Partial<WinHttpOptions>, status: number][] = [
    [{}, LET_IN],
    [{ username: 'CORP\\alice' }, LET_IN],
    [{ username: 'OTHER\\alice', domain: 'CORP' }, LET_IN],
    [{ password: 'wrong' }, 401],
    [{ auth: 'ntlm' }, LET_IN],
    [{ auth: 'negotiate', username: 'CORP\\alice' }, LET_IN],
    [{ auth: 'ntlm', username: 'alice@corp.example' }, LET_IN],
    [{ auth: 'ntlm', password: 'wrong' }, 401],
    // Nobody here has a ticket, so the password has to do.
    [{ auth: 'kerberos' }, LET_IN],
  ];
  for (const [changes, status] of cases) {
    assert.equal((await connect(server, changes).post(DELETE)).status, status, JSON.stringify(changes));
  }
});

test('requests that overlap do not break each other’s handshake', async (t) => {
  const server = await startWsmanServer(t);
  const http = connect(server, { auth: 'ntlm' });
  for (let round = 0; round < 2; round++) {
    const answers = await Promise.all(Array.from({ length: 5 }, () => http.post(DELETE)));
    assert.deepEqual(
      answers.map(({ status }) => status),
      Array(5).fill(LET_IN),
    );
  }
});

test('a certificate that nobody has signed is accepted only on request', async (t) => {
  const server = await startWsmanServer(t, { https: true });
  await assert.rejects(connect(server, { transport: 'https' }).post(DELETE), {
    message: /does not trust the certificate of .*DEPTH_ZERO_SELF_SIGNED_CERT.*NODE_EXTRA_CA_CERTS/,
  });
  const trusting = connect(server, { transport: 'https', rejectUnauthorized: false, auth: 'ntlm' });
  assert.equal((await trusting.post(DELETE)).status, LET_IN);
});

test('who trusts the certificate and enters another name than it holds is told the name', async (t) => {
  const certificate = await createCertificate('192.0.2.1');
  const server = createHttpsServer(certificate).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const trusted = getCACertificates();
  setDefaultCACertificates([...trusted, certificate.cert]);
  t.after(() => {
    setDefaultCACertificates(trusted);
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const login = { username: 'bob', password: '' };
  const http = new WinHttpAuth({ host: '127.0.0.1', port, transport: 'https', ...login });
  await assert.rejects(http.post(DELETE), { message: /^Hostname\/IP does not match .*192\.0\.2\.1$/ });
});

async function serve(t: TestContext, listener: RequestListener, timeoutMs?: number): Promise<WinHttpAuth> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  const login = { username: 'bob', password: '', auth: 'ntlm' } as const;
  return new WinHttpAuth({ host: '127.0.0.1', port, transport: 'http', timeoutMs, ...login });
}

test('a host that takes no part in the handshake is quoted', async (t) => {
  const header = 'Basic realm="WSMAN"';
  const basicOnly = await serve(t, (_request, response) => {
    response.writeHead(401, { 'WWW-Authenticate': header }).end();
  });
  await assert.rejects(basicOnly.post(DELETE), {
    message: `NTLM/Negotiate Type 2 missing from WWW-Authenticate: ${header}`,
  });
  const other = await serve(t, (_request, response) => response.writeHead(404).end('Not here'));
  await assert.rejects(other.post(DELETE), {
    message: 'NTLM/Negotiate Type 1 expected HTTP 401, got 404: Not here',
  });
});

test('a host that falls silent or never stops talking is given up', async (t) => {
  const silent = await serve(t, () => {}, 500);
  await assert.rejects(silent.post(DELETE), { message: 'WinRM request timed out after 500ms' });
  const endless = await serve(t, (_request, response) => {
    const talk = () => {
      while (response.write(Buffer.alloc(100_000)));
    };
    response.on('drain', talk);
    talk();
  });
  await assert.rejects(endless.post(DELETE), /answered with more than 8000000 bytes/);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const hesitant = await serve(t, (_request, response) => {
    response.write('<');
    t.mock.timers.tick(300_000);
  });
  await assert.rejects(hesitant.post(DELETE), /has not come to the end of its answer/);
});
