/*
 * Checks the admission rules by sending hand-made requests through a real `ClientAdmission`, with
 * a fake token check and, where lockouts matter, a real rate limiter. Tests build their own
 * admissions, so failure counts and remembered tokens do not leak from one to the next. Inside a
 * test they can build up, which makes the order of requests part of the case. A refusal shows as
 * false from `admit` and as a logged reason in `reasons`.
 */
import assert from 'node:assert/strict';
import { hostname } from 'node:os';
import { test } from 'node:test';
import { ClientAdmission, type ClientAdmissionOptions } from './ClientAdmission.ts';
import { GatewayRateLimiter } from './GatewayRateLimiter.ts';

const TOKEN = 'right-token';

/**
 * Options given by a test replace the defaults. Without a rate limiter among them, refusals have
 * no effect on later requests.
 */
function admissionWith(options: Partial<ClientAdmissionOptions> = {}) {
  const reasons: string[] = [];
  const logger = {
    info: () => {},
    warn: (line: string) => void reasons.push(line.slice(line.lastIndexOf(': ') + 2)),
    error: () => {},
  };
  const accessTokenAuth = { verifyToken: async (token: string) => token === TOKEN };
  return { reasons, admission: new ClientAdmission({ accessTokenAuth, logger, ...options }) };
}

/**
 * Header names must be in lower case, as Node delivers them and the admission looks them up.
 */
function requestFrom(remoteAddress: string, headers: Record<string, string> = {}, url = '/') {
  return { socket: { remoteAddress }, headers, url };
}

test('a program on this machine needs no token, a web page opened on it does', async () => {
  const { admission } = admissionWith();
  const cases: [string, Record<string, string>, boolean][] = [
    ['127.0.0.1', {}, true],
    ['::ffff:127.0.0.1', { host: '127.0.0.1:17888' }, true],
    ['::1', { host: '[::1]:17888', origin: 'http://localhost:5173' }, true],
    ['127.0.0.1', { host: '0.0.0.0:17888', origin: 'http://0.0.0.0:17888' }, true],
    // By this name a proxy on this machine is called too.
    ['127.0.0.1', { host: `${hostname()}:17888` }, false],
    ['127.0.0.1', { host: '192.168.1.10:17888' }, false],
    ['127.0.0.1', { origin: 'https://evil.example' }, false],
    ['127.0.0.1', { origin: 'http://127.evil.example' }, false],
    ['127.0.0.1', { origin: 'null' }, false],
    ['127.0.0.1', { host: 'rebound.example:17888' }, false],
    ['127.0.0.1', { origin: 'https://evil.example', authorization: `Bearer ${TOKEN}` }, true],
    ['10.1.2.3', { host: 'localhost' }, false],
    ['', {}, false],
  ];
  for (const [address, headers, isAdmitted] of cases) {
    const label = `${address} ${JSON.stringify(headers)}`;
    assert.equal(await admission.admit(requestFrom(address, headers)), isAdmitted, label);
  }
});

test('a token is taken from the first place that holds one', async () => {
  const { admission } = admissionWith();
  const places: [Record<string, string>, string][] = [
    [{ authorization: `bearer   ${TOKEN}  ` }, '/'],
    [{ authorization: 'Basic abc', 'x-access-token': ` ${TOKEN} ` }, '/'],
    [{}, `/ws?access_token=${TOKEN}`],
  ];
  for (const [headers, url] of places) {
    assert.equal(await admission.admit(requestFrom('10.0.0.9', headers, url)), true, JSON.stringify(headers));
  }
});

test('wrong tokens lock an address out, also for the right one', async () => {
  const { admission, reasons } = admissionWith({
    rateLimiter: new GatewayRateLimiter({ authFailureLimit: 2 }),
  });
  // All at once, as somebody would who guesses.
  await Promise.all([
    admission.admit(requestFrom('10.0.0.9')),
    admission.admit(requestFrom('10.0.0.9', { 'x-access-token': 'wrong' })),
    admission.admit(requestFrom('10.0.0.9', { 'x-access-token': TOKEN })),
  ]);
  assert.deepEqual(reasons, ['missing access token', 'invalid access token', 'locked-out']);
  assert.equal(await admission.admit(requestFrom('127.0.0.1')), true);
});

test('behind a proxy on this machine wrong tokens lock out the client that it names, and nobody else', async () => {
  const { admission, reasons } = admissionWith({
    rateLimiter: new GatewayRateLimiter({ authFailureLimit: 2 }),
  });
  const relayed = (client: string, token: string) =>
    admission.admit(requestFrom('127.0.0.1', { 'x-forwarded-for': client, 'x-access-token': token }));
  // What stands before the last address was sent by the client itself.
  for (const invented of ['1.1.1.1', '2.2.2.2']) await relayed(`${invented}, 203.0.113.7`, 'wrong');
  assert.equal(await relayed('203.0.113.7', TOKEN), false);
  assert.equal(await relayed('203.0.113.7, 203.0.113.8', TOKEN), true);
  assert.equal(reasons.at(-1), 'locked-out');
});

test('a client with a withdrawn token and one that guesses lock out nobody whose token has opened', async () => {
  const valid = new Set(['old', 'new', 'newest']);
  const { admission, reasons } = admissionWith({
    rateLimiter: new GatewayRateLimiter({ authFailureLimit: 2 }),
    accessTokenAuth: { verifyToken: async (token) => valid.has(token) },
  });
  const admits = (token: string) => admission.admit(requestFrom('10.0.0.9', { 'x-access-token': token }));
  assert.deepEqual([await admits('old'), await admits('new')], [true, true]);
  valid.delete('old');
  // Five refusals exceed the limit of 2 but are not counted, because the hash of `old` is
  // remembered from its first success.
  for (let attempt = 0; attempt < 5; attempt++) assert.equal(await admits('old'), false);
  assert.equal(await admits('newest'), true);

  for (const guess of ['a', 'b', 'c']) assert.equal(await admits(guess), false);
  // `a` and `b` have reached the limit. `new` still passes because it has opened before, but it
  // does not lift the lock: `d` is locked out, while `old` is checked and found invalid.
  assert.deepEqual([await admits('new'), await admits('old'), await admits('d')], [true, false, false]);
  assert.deepEqual(reasons.slice(-3), ['locked-out', 'invalid access token', 'locked-out']);
});

test('behind a proxy that names nobody the right token waits for no wrong one', async () => {
  // This promise never settles, so the right token would wait forever if it queued behind the
  // wrong one.
  const { promise: neverChecked } = Promise.withResolvers<boolean>();
  const { admission } = admissionWith({
    accessTokenAuth: { verifyToken: async (token) => token === TOKEN || neverChecked },
  });
  const relayed = (token: string) =>
    admission.admit(requestFrom('127.0.0.1', { via: '1.1 proxy', 'x-access-token': token }));
  void relayed('wrong');
  assert.equal(await relayed(TOKEN), true);
});

test('a token that cannot be checked opens nothing, and the right one clears earlier slips', async () => {
  const { admission } = admissionWith({
    rateLimiter: new GatewayRateLimiter({ authFailureLimit: 2 }),
    accessTokenAuth: {
      verifyToken: async (token) => {
        if (token === 'unreadable') throw new Error('The token file is broken.');
        return token === TOKEN;
      },
    },
  });
  const results: boolean[] = [];
  // Checks that throw are not counted: otherwise the two `unreadable` ones would reach the limit,
  // and the right token in fourth place would be refused.
  for (const token of ['unreadable', 'unreadable', 'wrong', TOKEN, 'wrong', TOKEN]) {
    results.push(await admission.admit(requestFrom('10.0.0.9', { 'x-access-token': token })));
  }
  assert.deepEqual(results, [false, false, false, true, false, true]);
});

test('the network range is tested before the token', async () => {
  const token = { 'x-access-token': TOKEN };
  const cases: [ClientAdmissionOptions['ipFilter'], string, boolean][] = [
    [{ mode: 'lan', allowedCidrs: [] }, '172.31.255.255', true],
    [{ mode: 'lan', allowedCidrs: [] }, '::ffff:10.1.2.3', true],
    [{ mode: 'lan', allowedCidrs: [] }, '172.32.0.1', false],
    [{ mode: 'lan', allowedCidrs: [] }, '100.64.0.1', false],
    [{ mode: 'lan', allowedCidrs: [] }, '2001:db8::1', false],
    [{ mode: 'custom', allowedCidrs: ['192.168.1.10'] }, '192.168.1.10', true],
    [{ mode: 'custom', allowedCidrs: ['192.168.1.10'] }, '192.168.1.11', false],
    [{ mode: 'custom', allowedCidrs: ['0.0.0.0/0'] }, '203.0.113.9', true],
    [{ mode: 'custom', allowedCidrs: ['10.0.0.0/33'] }, '10.0.0.1', false],
    [{ mode: 'custom', allowedCidrs: ['10.0.0.0/8'] }, '127.0.0.1', true],
  ];
  for (const [ipFilter, address, isAdmitted] of cases) {
    // The right token goes along in every case, so a refusal comes from the range alone.
    const { admission } = admissionWith({ ipFilter });
    const label = `${address} ${JSON.stringify(ipFilter)}`;
    assert.equal(await admission.admit(requestFrom(address, token)), isAdmitted, label);
  }
});
