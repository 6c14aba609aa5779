import assert from 'node:assert/strict';
import { test } from 'node:test';
import { md4 } from './md4.ts';
import { createType1, createType3, ntHash, ntlmv2Hash, parseType2, parseUsername } from './ntlm.ts';

const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');

test('MD4 gives the published digests', () => {
  const digits = '1234567890'.repeat(8);
  const cases: [string, string][] = [
    ['', '31d6cfe0d16ae931b73c59d7e0c089c0'],
    ['a', 'bde52cb31de33e46245e05fbdbd6fb24'],
    ['abc', 'a448017aaf21d8525fc10ae87aa6729d'],
    ['message digest', 'd9130a8164549fe818874806e1c7014b'],
    ['abcdefghijklmnopqrstuvwxyz', 'd79e1c308aa5bbcdeea8ed63df412da9'],
    // Longer than one block with its padding.
    [digits, 'e33b4ddc9c38f2199c3e7b164fcc0536'],
  ];
  for (const [text, digest] of cases) assert.equal(md4(Buffer.from(text)).toString('hex'), digest, text);
});

// The sample values that the protocol's definition prints for its NTLMv2 computations.
const SAMPLE = {
  credentials: { username: 'User', password: 'Password', domain: 'Domain', workstation: 'computer' },
  serverChallenge: hex('0123456789abcdef'),
  clientChallenge: hex('aaaaaaaaaaaaaaaa'),
  targetInfo: hex('02000c0044006f006d00610069006e00 01000c00530065007200760065007200 00000000'),
  lmResponse: hex('86c35097ac9cec102554764a57cccc19 aaaaaaaaaaaaaaaa'),
  ntProof: hex('68cd0ab851e51c96aabc927bebef6a1c'),
};

test('NTLMv2 gives the published sample values', (t) => {
  assert.deepEqual(ntHash('Password'), hex('a4f49c406510bdcab6824ee7c30fd852'));
  assert.deepEqual(ntlmv2Hash('Password', 'User', 'Domain'), hex('0c868a403bfd7a93a3001ef22ef02e3f'));

  // The sample's time stamp is zero, the beginning of the year 1601.
  t.mock.method(Date, 'now', () => Date.UTC(1601, 0, 1));
  const message = createType3(
    { flags: 0xe28a8233, challenge: SAMPLE.serverChallenge, targetName: '', targetInfo: SAMPLE.targetInfo },
    SAMPLE.credentials,
    SAMPLE.clientChallenge,
  );
  const blob = Buffer.concat([
    hex('0101000000000000 0000000000000000'),
    SAMPLE.clientChallenge,
    hex('00000000'),
    SAMPLE.targetInfo,
    hex('00000000'),
  ]);
  const utf16 = (text: string) => Buffer.from(text, 'utf16le');
  assert.deepEqual(
    message,
    Buffer.concat([
      Buffer.from('NTLMSSP\0'),
      hex('03000000'),
      hex('1800 1800 40000000'),
      hex('5400 5400 58000000'),
      hex('0c00 0c00 ac000000'),
      hex('0800 0800 b8000000'),
      hex('1000 1000 c0000000'),
      hex('0000 0000 d0000000'),
      hex('33828ae2'),
      SAMPLE.lmResponse,
      SAMPLE.ntProof,
      blob,
      utf16('DOMAIN'),
      utf16('User'),
      utf16('COMPUTER'),
    ]),
  );
});

test('the first message names the domain only when there is one', () => {
  assert.deepEqual(
    createType1(),
    Buffer.concat([Buffer.from('NTLMSSP\0'), hex('01000000 058288a0 0000000020000000 0000000020000000')]),
  );
  assert.deepEqual(
    createType1('corp'),
    Buffer.concat([
      Buffer.from('NTLMSSP\0'),
      hex('01000000 059288a0 0400040020000000 0000000024000000'),
      Buffer.from('CORP'),
    ]),
  );
});

test('a challenge is read as far as it goes', () => {
  const short = Buffer.concat([
    Buffer.from('NTLMSSP\0'),
    hex('02000000 0000000030000000 33828ae2'),
    SAMPLE.serverChallenge,
  ]);
  const expected = {
    flags: 0xe28a8233,
    challenge: SAMPLE.serverChallenge,
    targetName: '',
    targetInfo: Buffer.alloc(0),
  };
  assert.deepEqual(parseType2(short), expected);
  // Its target info would lie behind its end.
  assert.deepEqual(parseType2(Buffer.concat([short, hex('0000000000000000 0900090030000000')])), expected);
  const full = Buffer.concat([short, hex('0000000000000000 0400040030000000 aabbccdd')]);
  assert.deepEqual(parseType2(full).targetInfo, hex('aabbccdd'));

  assert.throws(() => parseType2(short.subarray(1)), { message: 'NTLM Type 2: bad signature' });
  short[8] = 3;
  assert.throws(() => parseType2(short), { message: 'NTLM Type 2: unexpected message type' });
});

test('user names carry their domain in two forms', () => {
  const cases: [name: string, domain: string | undefined, user: string, ownDomain: string][] = [
    ['bob', undefined, 'bob', ''],
    ['bob', 'CORP', 'bob', 'CORP'],
    ['CORP\\bob', 'OTHER', 'bob', 'CORP'],
    ['A\\B\\C', undefined, 'B', 'A'],
    ['bob@corp.example', undefined, 'bob', 'corp.example'],
    ['CORP\\', undefined, 'CORP\\', 'CORP'],
  ];
  for (const [name, domain, user, ownDomain] of cases) {
    assert.deepEqual(parseUsername(name, domain), { user, domain: ownDomain }, name);
  }
});
