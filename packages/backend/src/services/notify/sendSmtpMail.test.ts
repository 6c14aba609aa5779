/*
 * Runs sendSmtpMail against servers on the loopback address and checks what arrives, how the
 * client logs in and which failures stop a send. startMailServer gives a test a server on a free
 * port, with the logins and mails it has taken so far, and refusalOf makes that server reject
 * malformed mail, so a send that succeeds also proves the wire format. The certificates and the
 * process-wide CA list are set up once, before the tests run.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import { type AddressInfo, createServer } from 'node:net';
import os from 'node:os';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { setDefaultCACertificates } from 'node:tls';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { type ParsedMail, simpleParser } from 'mailparser';
import { SMTPServer, type SMTPServerOptions } from 'smtp-server';
import { escapeHtml } from './escapes.ts';
import { sendSmtpMail } from './sendSmtpMail.ts';

const host = '127.0.0.1';
/**
 * The third certificate is made for the same address as the first but stays out of the CA list, so
 * it fails on trust alone; the second is in the list and fails on its name alone.
 */
const [trusted, forOtherHost, unknown] = await Promise.all([host, '127.0.0.2', host].map(createCertificate));
setDefaultCACertificates([trusted!.cert, forOtherHost!.cert]);

const auth = { user: 'ops', pass: '{pässword' };
/**
 * The subject tries to smuggle in a Bcc header behind a line break. The text has a lone dot, which
 * would end the SMTP data if sent unescaped, a line that begins with a dot, and a bare carriage
 * return.
 */
const MESSAGE = {
  from: 'Tovrel <tovrel@example.org>',
  to: ['a@example.org', 'B <b@example.org>'],
  subject: '磁盘已满\nBcc: evil@example.org',
  text: '第一行\n.\n.hidden\rlast',
  html: '<p>你好</p>',
};

/** What large providers refuse to take from a relay. */
function refusalOf(data: string): string | undefined {
  // Splits at the first blank line only: with the s flag the capture takes all the rest, later
  // blank lines included.
  const [header = '', body = ''] = data.split(/\r\n\r\n(.*)/s);
  for (const name of ['From', 'Date', 'Message-ID']) {
    // A missing header gives null and a doubled one gives 2, so both are refused.
    if (header.match(new RegExp(`^${name}:`, 'gim'))?.length !== 1)
      return `5.7.1 Not RFC 5322 compliant: '${name}'`;
  }
  if (!/^Message-ID: <[^\s<>@]+@[^\s<>@]+>\r?$/im.test(header))
    return "5.7.1 Not RFC 5322 compliant: 'Message-ID'";
  if (!/^[\x20-\x7e\t\r\n]*$/.test(header)) return '5.6.7 Headers must be ASCII';
  // With each CRLF pair taken out, a CR or LF that is left stood alone.
  if (/[\r\n]/.test(data.replaceAll('\r\n', ''))) return '5.6.11 Bare carriage return or line feed';
  // The limit counts bytes, not characters: 333 Chinese characters of three bytes each make 999
  // and are too long.
  const tooLong = `${header}\r\n${body}`.split('\r\n').find((line) => Buffer.byteLength(line) > 998);
  if (tooLong) return '5.6.0 Line too long';
}

/**
 * The options come after the defaults but before onData, so a test may replace the login check but
 * not the check and recording of mail.
 */
async function startMailServer(t: TestContext, options: SMTPServerOptions) {
  const logins: unknown[] = [];
  const mails: { mail: ParsedMail; to: string[]; secure: boolean }[] = [];
  const server = new SMTPServer({
    authOptional: true,
    allowInsecureAuth: true,
    disableReverseLookup: true,
    closeTimeout: 1,
    onAuth({ username, password }, _session, done) {
      logins.push({ user: username, pass: password });
      done(null, { user: username });
    },
    ...options,
    async onData(stream, { envelope, secure }, done) {
      const data = await text(stream);
      const refusal = refusalOf(data);
      if (refusal) return done(new Error(refusal));
      mails.push({
        mail: await simpleParser(data),
        to: envelope.rcptTo.map(({ address }) => address),
        secure,
      });
      done();
    },
  });
  // An emitter throws an error event that nobody listens to, which would break tests where the
  // client drops the connection on purpose.
  server.on('error', () => {});
  // Port 0 lets the system pick a free port, so the number can be read only once the server
  // listens.
  await once(server.listen(0, host), 'listening');
  t.after(() => server.close());
  return { port: (server.server.address() as AddressInfo).port, logins, mails };
}

test('mail arrives whole: plain, after STARTTLS and over TLS', async (t) => {
  for (const mode of ['plain', 'starttls', 'tls']) {
    const secure = mode === 'tls';
    const isPlain = mode === 'plain';
    // Offering a single method per mode gets both exercised: LOGIN after STARTTLS and PLAIN over
    // TLS.
    const { port, logins, mails } = await startMailServer(t, {
      ...trusted,
      secure,
      hideSTARTTLS: isPlain,
      authMethods: [secure ? 'PLAIN' : 'LOGIN'],
    });
    // The plain mode passes no login, because a login makes sendSmtpMail insist on TLS, which this
    // server does not announce.
    assert.equal(
      await sendSmtpMail({ host, port, secure, auth: isPlain ? undefined : auth }, MESSAGE),
      'smtp 250 sent',
    );
    const { mail, ...envelope } = mails[0]!;
    assert.deepEqual(envelope, { to: ['a@example.org', 'b@example.org'], secure: !isPlain });
    // The line break in the subject arrives as a space, so the Bcc stays subject text, and the
    // bare carriage return in the text arrives as a line feed.
    assert.deepEqual(
      [mail.subject, mail.text, mail.html, mail.bcc],
      ['磁盘已满 Bcc: evil@example.org', '第一行\n.\n.hidden\nlast', MESSAGE.html, undefined],
    );
    assert.deepEqual(logins, isPlain ? [] : [auth]);
  }
});

test('a long mail arrives as it was written', async (t) => {
  const { port, mails } = await startMailServer(t, { hideSTARTTLS: true });
  const subject = 'Grüße an <b> & mehr '.repeat(100).trim();
  // The 999 Chinese characters alone are 2997 bytes on one line, so refusalOf lets the mail
  // through only if the body was encoded into shorter lines.
  const text = `${subject}\n${'汉'.repeat(999)}${'.&<'.repeat(999)}`;
  const to = Array.from({ length: 60 }, (_, n) => `Ann Ω <ann${n}@example.org>`);
  const html = `<p>${escapeHtml(text)}</p>`;
  await sendSmtpMail({ host, port, secure: false }, { ...MESSAGE, subject, to, text, html });
  const { mail } = mails[0]!;
  assert.deepEqual([mail.subject, mail.text?.trim(), String(mail.html).trim()], [subject, text, html]);
  assert.equal([mail.to!].flat()[0]!.value.length, to.length);
});

test('a machine whose name no server would take greets by an address', async (t) => {
  const greetings: string[] = [];
  const { port } = await startMailServer(t, {
    hideSTARTTLS: true,
    onMailFrom(_address, { hostNameAppearsAs }, done) {
      greetings.push(hostNameAppearsAs);
      done();
    },
  });
  const { mock } = t.mock.method(os, 'hostname');
  for (const name of ['ops-1.example.org', 'ops_1', 'Zoë’s']) {
    mock.mockImplementation(() => name);
    // Named ES imports of a builtin keep their old binding until this call, so they would miss the
    // mock; the same holds for the restore below.
    syncBuiltinESMExports();
    await sendSmtpMail({ host, port, secure: false }, MESSAGE);
  }
  mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual(greetings, ['ops-1.example.org', '[127.0.0.1]', '[127.0.0.1]']);
});

test('a secret that holds an OAuth login brings the token with which the server lets in', async (t) => {
  const asked: string[] = [];
  const provider = createHttpServer(async (request, response) => {
    asked.push(await text(request));
    response.end(JSON.stringify({ access_token: 'token-1', expires_in: 3600 }));
  }).listen(0, host);
  await once(provider, 'listening');
  t.after(() => provider.close());
  const accessUrl = `http://${host}:${(provider.address() as AddressInfo).port}/token`;
  // The JSON object travels in the password field, where sendSmtpMail tells it from an ordinary
  // password by parsing it.
  const pass = JSON.stringify({ clientId: 'id', clientSecret: 'cs', refreshToken: 'rt', accessUrl });
  const { port, mails } = await startMailServer(t, {
    ...trusted,
    authMethods: ['XOAUTH2'],
    authOptional: false,
    // Replaces the default onAuth, so the login passes only with the token that the provider above
    // handed out.
    onAuth: ({ username, accessToken }, _session, done) =>
      done(accessToken === 'token-1' ? null : new Error('no'), { user: username }),
  });
  await sendSmtpMail({ host, port, secure: false, auth: { user: 'ops', pass } }, MESSAGE);
  assert.equal(mails.length, 1);
  assert.match(asked.join(), /refresh_token=rt/);
});

test('nothing is sent past a bad certificate, and no password without TLS', async (t) => {
  // An unknown issuer and a wrong name are each tried over STARTTLS and over TLS from the start;
  // the last server has a good certificate but no STARTTLS.
  const cases: [SMTPServerOptions, RegExp][] = [
    [{ ...unknown }, /certificate/],
    [{ ...unknown, secure: true }, /certificate/],
    [{ ...forOtherHost }, /altnames/],
    [{ ...forOtherHost, secure: true }, /altnames/],
    [{ ...trusted, disabledCommands: ['STARTTLS'] }, /smtp STARTTLS failed/],
  ];
  for (const [options, failure] of cases) {
    const { port, logins, mails } = await startMailServer(t, options);
    await assert.rejects(
      sendSmtpMail({ host, port, secure: options.secure ?? false, auth }, MESSAGE),
      failure,
    );
    // Empty logins show that the failure came before the password was sent.
    assert.deepEqual([logins, mails], [[], []]);
  }
});

test('a server that refuses or hangs up fails the send', async (t) => {
  for (const [greeting, failure] of [
    ['554 no\r\n', /smtp greeting failed: 554 no$/],
    ['220 hi\r\n', /closed|ECONNRESET|EPIPE/],
  ] as const) {
    // A bare TCP server can break the protocol: it writes the greeting and closes its side, while
    // resume discards what the client sends so that the socket can finish.
    const server = createServer((socket) =>
      socket
        .on('error', () => {})
        .resume()
        .end(greeting),
    ).listen(0, host);
    await once(server, 'listening');
    t.after(() => server.close());
    const { port } = server.address() as AddressInfo;
    await assert.rejects(sendSmtpMail({ host, port, secure: false }, MESSAGE), failure);
  }
});
