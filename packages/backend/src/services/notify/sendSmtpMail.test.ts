import assert from 'node:assert/strict';
import { once } from 'node:events';
import { syncBuiltinESMExports } from 'node:module';
import { type AddressInfo, createServer } from 'node:net';
import os from 'node:os';
import { type TestContext, test } from 'node:test';
import { setDefaultCACertificates } from 'node:tls';
import { createCertificate } from '@tovrel/testing/network/createCertificate.ts';
import { type ParsedMail, simpleParser } from 'mailparser';
import { SMTPServer, type SMTPServerOptions } from 'smtp-server';
import { escapeHtml } from './escapes.ts';
import { mailData } from './mailData.ts';
import { makeLineReader } from './makeLineReader.ts';
import { sendSmtpMail } from './sendSmtpMail.ts';

const host = '127.0.0.1';
const [trusted, forOtherHost, unknown] = await Promise.all([host, '127.0.0.2', host].map(createCertificate));
setDefaultCACertificates([trusted!.cert, forOtherHost!.cert]);

const auth = { user: 'ops', pass: 'pässword' };
const MESSAGE = {
  from: 'Tovrel <tovrel@example.org>',
  to: ['a@example.org', 'B <b@example.org>'],
  subject: '磁盘已满\nBcc: evil@example.org',
  text: '第一行\n.\n.hidden\rlast',
  html: '<p>你好</p>',
};

async function startMailServer(t: TestContext, options: SMTPServerOptions) {
  const logins: unknown[] = [];
  const mails: { mail: ParsedMail; to: string[]; secure: boolean }[] = [];
  const server = new SMTPServer({
    authOptional: true,
    allowInsecureAuth: true,
    disableReverseLookup: true,
    closeTimeout: 1,
    ...options,
    onAuth({ username, password }, _session, done) {
      logins.push({ user: username, pass: password });
      done(null, { user: username });
    },
    async onData(stream, { envelope, secure }, done) {
      mails.push({
        mail: await simpleParser(stream),
        to: envelope.rcptTo.map(({ address }) => address),
        secure,
      });
      done();
    },
  });
  server.on('error', () => {});
  await once(server.listen(0, host), 'listening');
  t.after(() => server.close());
  return { port: (server.server.address() as AddressInfo).port, logins, mails };
}

test('mail arrives whole: plain, after STARTTLS and over TLS', async (t) => {
  for (const mode of ['plain', 'starttls', 'tls']) {
    const secure = mode === 'tls';
    const isPlain = mode === 'plain';
    const { port, logins, mails } = await startMailServer(t, {
      ...trusted,
      secure,
      hideSTARTTLS: isPlain,
      authMethods: [secure ? 'PLAIN' : 'LOGIN'],
    });
    assert.equal(
      await sendSmtpMail({ host, port, secure, auth: isPlain ? undefined : auth }, MESSAGE),
      'smtp 250 sent',
    );
    const { mail, ...envelope } = mails[0]!;
    assert.deepEqual(envelope, { to: ['a@example.org', 'b@example.org'], secure: !isPlain });
    assert.deepEqual(
      [mail.subject, mail.text, mail.html, mail.bcc],
      ['磁盘已满 Bcc: evil@example.org', '第一行\n.\n.hidden\nlast', MESSAGE.html, undefined],
    );
    assert.deepEqual(logins, isPlain ? [] : [auth]);
  }
});

test('long lines are broken as servers want it, and nothing is lost by that', async () => {
  const subject = 'Grüße an <b> & mehr '.repeat(100).trim();
  const text = `${subject}\n${'汉'.repeat(999)}${'.&<'.repeat(999)}`;
  const to = Array.from({ length: 60 }, (_, n) => `Ann Ω <ann${n}@example.org>`);
  const html = `<p>${escapeHtml(text)}</p>`;
  const data = mailData({ ...MESSAGE, subject, to, text, html });
  for (const line of data.split('\r\n')) assert.ok(Buffer.byteLength(line) <= 998, line);

  const mail = await simpleParser(data.replaceAll('\r\n..', '\r\n.'));
  const joined = (body: string) => body.replace(/\s/g, '');
  assert.equal(mail.subject, subject);
  assert.equal([mail.to!].flat()[0]!.value.length, to.length);
  assert.equal(joined(mail.text!), joined(text));
  assert.equal(joined(String(mail.html)), joined(html));
  assert.doesNotMatch(String(mail.html), /&(?!amp;|lt;|gt;)/);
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
    syncBuiltinESMExports();
    await sendSmtpMail({ host, port, secure: false }, MESSAGE);
  }
  mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual(greetings, ['ops-1.example.org', '[127.0.0.1]', '[127.0.0.1]']);
});

test('nothing is sent past a bad certificate, and no password without TLS', async (t) => {
  const cases: [SMTPServerOptions, RegExp][] = [
    [{ ...unknown }, /certificate/],
    [{ ...unknown, secure: true }, /certificate/],
    [{ ...forOtherHost }, /altnames/],
    [{ ...forOtherHost, secure: true }, /altnames/],
    [{ ...trusted, hideSTARTTLS: true }, /offers no TLS/],
  ];
  for (const [options, failure] of cases) {
    const { port, logins, mails } = await startMailServer(t, options);
    await assert.rejects(
      sendSmtpMail({ host, port, secure: options.secure ?? false, auth }, MESSAGE),
      failure,
    );
    assert.deepEqual([logins, mails], [[], []]);
  }
});

test('a server that refuses or hangs up fails the send', async (t) => {
  for (const [greeting, failure] of [
    ['554 no\r\n', /smtp greeting failed: 554 no$/],
    ['220 hi\r\n', /closed|ECONNRESET|EPIPE/],
  ] as const) {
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

test('a reply that comes byte by byte is read as one', async () => {
  let feed = (_chunk: Uint8Array) => {};
  const reply = makeLineReader((onChunk) => {
    feed = onChunk;
  })();
  const text = '250-你好\r\n250 ready\r\n';
  for (const byte of Buffer.from(text)) feed(Uint8Array.of(byte));
  assert.equal(await reply, text);
});
