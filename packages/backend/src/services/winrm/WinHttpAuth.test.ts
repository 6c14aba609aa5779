/*
 * Checks how `WinHttpAuth` logs in, reuses its connections and words its failures, partly by way
 * of `WinRMTransport`, over real sockets on the loopback address. The tests that need
 * `startWinrmHost` are skipped where `lacks` finds it missing. The others play the host themselves
 * with small servers, which `listen` and `serve` open on a free port and close again after the
 * test. Because the host of the login tests serves no cmd shells, a successful login also shows as
 * an error there, the one that `LET_IN` matches.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { type AddressInfo, connect, type Server } from 'node:net';
import { type TestContext, test } from 'node:test';
import { createServer as createTlsServer, getCACertificates, setDefaultCACertificates } from 'node:tls';
import { lacks } from '@tovrel/testing/lacks.ts';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { startWinrmHost } from '@tovrel/testing/wsman/startWinrmHost.ts';
import { WinHttpAuth, type WinHttpOptions } from './WinHttpAuth.ts';
import { WinRMTransport } from './WinRMTransport.ts';
import { isUnreached } from './wsman.ts';

const HTTP = { transport: 'http' } as const;
const skip = lacks('winrm-host');

/** What the host says, and only to those whom it lets in: it has no cmd shells. */
const LET_IN = /serves PowerShell only/;

/**
 * Both outcomes become a string, so that one `assert.match` can judge either. 'a shell' matches
 * none of the expected patterns and would fail the test.
 */
const answerTo = (options: WinHttpOptions) =>
  new WinRMTransport(options).ping().then(
    () => 'a shell',
    (error: Error) => error.message,
  );

test('a Windows host as it is installed lets in who has the password, and blames it only if it is wrong', {
  skip,
}, async (t) => {
  const host = await startWinrmHost(t);
  const refused = (name: string) => new RegExp(`^127\\.0\\.0\\.1 refused the password of "${name}"\\.`);
  // A domain may come within the username, before a backslash or after an @, or as an option of
  // its own. In the third case the one in the username prevails over 'OTHER', and case does not
  // matter.
  const cases: [changes: Partial<WinHttpOptions>, answer: RegExp][] = [
    [{ username: 'alice' }, LET_IN],
    [{ username: 'CORP\\alice' }, LET_IN],
    [{ username: 'corp\\Alice', domain: 'OTHER' }, LET_IN],
    [{ username: 'alice@corp' }, LET_IN],
    [{ username: 'alice', domain: 'CORP', auth: 'negotiate' }, LET_IN],
    // What would encrypt over HTTP with a ticket is missing.
    [{ auth: 'kerberos' }, LET_IN],
    [{ username: 'alice', password: 'wrong' }, refused('alice')],
    [{ username: 'bob' }, refused('bob')],
    [{ auth: 'basic' }, /^127\.0\.0\.1 takes no Basic login; choose NTLM under Connections/],
    [{ auth: undefined }, /takes no Basic login; choose NTLM/],
  ];
  for (const [changes, answer] of cases) {
    // The changes are spread last, so `auth: undefined` replaces 'ntlm' instead of leaving it, and
    // `authKind` falls back to 'basic'. That is why the last case expects the same refusal as the
    // one before it.
    assert.match(
      await answerTo({ ...host, ...HTTP, auth: 'ntlm', ...changes }),
      answer,
      JSON.stringify(changes),
    );
  }
});

test('a login lasts as long as its connection, and requests that overlap have one each', {
  skip,
}, async (t) => {
  const host = await startWinrmHost(t);
  const relay = await startTcpRelay(host.port);
  t.after(() => relay.close());
  const transport = new WinRMTransport({ ...host, ...HTTP, port: relay.port, auth: 'ntlm' });
  // The pings start together, so none finds a line that another has already given back. Each must
  // fail with `LET_IN`, which proves that its login went through.
  const pings = (count: number) =>
    Promise.all(Array.from({ length: count }, () => assert.rejects(transport.ping(), LET_IN)));
  await pings(3);
  // The first round left three lines at rest and this one takes them again, so the relay still
  // counts three connections.
  await pings(3);
  assert.equal(relay.accepted, 3);
  // Nothing here has had the time to hear of the loss.
  relay.cut();
  // Before it posts, `leaveIfDoubtful` lets the event loop turn, which is when the cut sockets are
  // noticed. Three new connections make 3 + 3 = 6, and no request is lost on a dead one.
  await pings(3);
  assert.equal(relay.accepted, 6);
});

/**
 * Port 0 lets the system choose a free port, which `address()` can tell only once the server is
 * listening.
 */
async function listen(t: TestContext, server: Server): Promise<number> {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  return (server.address() as AddressInfo).port;
}

test('over HTTPS a login needs no encryption of its own, and a certificate that nobody has signed is accepted only on request', {
  skip,
}, async (t) => {
  const host = await startWinrmHost(t, 'basic too');
  // Encryption ends here and the plain bytes go on to the host, so the client speaks HTTPS while
  // the host behind still hears HTTP.
  const tls = createTlsServer(await createCertificate(host.host), (near) => {
    const far = connect(host.port, host.host);
    near.pipe(far).pipe(near);
    // An 'error' event without a listener would be thrown and end the test process, and a client
    // that rejects the certificate may well break off this connection.
    near.on('error', () => far.destroy());
  });
  const port = await listen(t, tls);
  for (const auth of ['ntlm', 'basic'] as const) {
    const options = { ...host, port, transport: 'https', auth } as const;
    assert.match(
      await answerTo(options),
      /does not trust the certificate of .*DEPTH_ZERO_SELF_SIGNED_CERT.*NODE_EXTRA_CA_CERTS/,
    );
    assert.match(await answerTo({ ...options, rejectUnauthorized: false }), LET_IN);
  }
});

test('who trusts the certificate and enters another name than it holds is told the name', async (t) => {
  const certificate = await createCertificate('192.0.2.1');
  const trusted = getCACertificates();
  // The list of trusted authorities holds for the whole process, so the former one is kept and put
  // back after the test.
  setDefaultCACertificates([...trusted, certificate.cert]);
  t.after(() => setDefaultCACertificates(trusted));
  const port = await listen(t, createHttpsServer(certificate));
  const login = { username: 'bob', password: '' };
  const http = new WinHttpAuth({ host: '127.0.0.1', port, transport: 'https', ...login });
  // The handshake fails before any request is sent, so the server needs no listener.
  // `explainFailure` passes this error on as it is, since its code speaks of neither a self-signed
  // nor an unverifiable certificate.
  await assert.rejects(http.post('<a/>'), { message: /^Hostname\/IP does not match .*192\.0\.2\.1$/ });
});

async function serve(
  t: TestContext,
  listener: RequestListener,
  options: Partial<WinHttpOptions> = {},
): Promise<WinHttpAuth> {
  const server = createServer(listener);
  const port = await listen(t, server);
  // Closing the server does not break off an answer in progress, such as the endless one below, so
  // its connections are ended as well.
  t.after(() => server.closeAllConnections());
  return new WinHttpAuth({ host: '127.0.0.1', port, username: 'bob', password: '', ...HTTP, ...options });
}

test('a host that takes another login than it is offered is told as what it is', async (t) => {
  // Each host gives every request the same answer, whichever step of a login it belongs to. The
  // message names a login that the host does offer, or lists the offers if none of them can be
  // chosen.
  const cases: [auth: WinHttpOptions['auth'], status: number, offers: string[], message: RegExp][] = [
    ['ntlm', 401, ['Basic realm="WSMAN"'], /takes no NTLM login; choose Basic under Connections/],
    ['ntlm', 401, ['Kerberos'], /takes no NTLM login; choose Kerberos/],
    // It would have answered an NTLM message with one.
    ['ntlm', 401, ['Negotiate', 'Basic realm="WSMAN"'], /takes no NTLM login; choose Kerberos/],
    ['ntlm', 401, ['Digest realm="x"'], /takes no NTLM login\. It offers Digest realm="x"\.$/],
    ['ntlm', 404, [], /Type 1 expected HTTP 401, got 404: Not here$/],
    ['basic', 401, ['Negotiate', 'Basic realm="WSMAN"'], /refused the password of "bob"/],
  ];
  for (const [auth, status, offers, message] of cases) {
    const http = await serve(
      t,
      (_request, response) => response.writeHead(status, { 'WWW-Authenticate': offers }).end('Not here'),
      { auth },
    );
    await assert.rejects(http.post('<a/>'), { message }, `${auth} ${offers}`);
  }
  // No `auth` means Basic, and an empty 500 over HTTP is what `#postBasic` takes for a refusal of
  // plain text.
  const encryptedOnly = await serve(t, (_request, response) => response.writeHead(500).end());
  await assert.rejects(encryptedOnly.post('<a/>'), /takes nothing over HTTP that is not encrypted/);
});

test('a host that is never reached is told apart from one that may have heard the request', async (t) => {
  // The system takes connections for a program that has stopped, but only so many.
  const script =
    "require('net').createServer().listen({ port: 0, backlog: 1 }, function () { console.log(String(this.address().port)); process.kill(process.pid, 'SIGSTOP'); })";
  const host = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  // A stopped process does not act on SIGTERM until it is continued, but SIGKILL ends it all the
  // same.
  t.after(() => host.kill('SIGKILL'));
  const [port] = await once(host.stdout, 'data');
  const options = {
    ...HTTP,
    host: '127.0.0.1',
    port: Number(port),
    username: 'u',
    password: 'p',
    timeoutMs: 1000,
  };
  // Eight connections at once are more than the backlog of 1 lets in. Catching each failure as a
  // value keeps `Promise.all` from ending at the first one.
  const failures = await Promise.all(
    Array.from({ length: 8 }, () => new WinHttpAuth(options).post('<a/>').catch((error: unknown) => error)),
  );
  // The system has completed the first connection, so its request may have been sent before the
  // time ran out. The last one is still connecting after 1000 ms, and `post` marks such a failure
  // with the syscall 'connect'.
  assert.deepEqual(
    [failures[0], failures.at(-1)].map((failure) => isUnreached(failure)),
    [false, true],
  );
});

test('a command is not taken for one that never began when its host is gone before the first news of it', async (t) => {
  // The command gets its id, but `Connection: close` forces the request for its output onto a new
  // connection, which nobody accepts any more. Refused or not, that says nothing about the
  // command, which has already been started.
  const host = createServer((_request, response) => {
    response.setHeader('Connection', 'close').end('<CommandId>1</CommandId>');
    host.close();
  });
  const port = await listen(t, host);
  const transport = new WinRMTransport({ ...HTTP, host: '127.0.0.1', port, username: 'u', password: 'p' });
  await assert.rejects(
    transport.runCommandOnShell('shell', 'install'),
    (error) => !isUnreached(error) && /ECONNREFUSED.* may have been done/.test(String(error)),
  );
});

test('a host that falls silent or never stops talking is given up', async (t) => {
  const silent = await serve(t, () => {}, { timeoutMs: 500 });
  await assert.rejects(silent.post('<a/>'), { message: 'WinRM request timed out after 500ms' });
  const endless = await serve(t, (_request, response) => {
    const talk = () => {
      while (response.write(Buffer.alloc(100_000)));
    };
    // `write` returns false once its buffer is full, and 'drain' resumes the flow. The limit is
    // passed after 80 pieces of 100000 bytes, which make exactly 8000000.
    response.on('drain', talk);
    talk();
  });
  await assert.rejects(endless.post('<a/>'), /answered with more than 8000000 bytes/);
  // The clock has to be replaced before `post` sets its overall limit, or the tick below would not
  // reach it.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const hesitant = await serve(t, (_request, response) => {
    response.write('<');
    // Without `timeoutMs` the idle limit is 30000 ms, and 10 times that is the 300000 ms by which
    // the clock jumps here. The limit strikes although a first byte has been sent.
    t.mock.timers.tick(300_000);
  });
  await assert.rejects(hesitant.post('<a/>'), /has not come to the end of its answer/);
});
