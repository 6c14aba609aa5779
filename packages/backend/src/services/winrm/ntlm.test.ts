import assert from 'node:assert/strict';
import { test } from 'node:test';
import { md4 } from './md4.ts';
import { NtlmSealing } from './NtlmSealing.ts';
import { createNtlmv2Response, ntHash, ntlmv2Hash, parseType2, parseUsername } from './ntlm.ts';
import { Rc4 } from './rc4.ts';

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
test('an NTLMv2 login, its session key and what is sealed with it are the published samples', () => {
  assert.deepEqual(ntHash('Password'), hex('a4f49c406510bdcab6824ee7c30fd852'));
  const key = ntlmv2Hash('Password', 'User', 'Domain');
  assert.deepEqual(key, hex('0c868a403bfd7a93a3001ef22ef02e3f'));
  const { response, sessionBaseKey } = createNtlmv2Response(
    key,
    hex('0123456789abcdef'),
    hex('aaaaaaaaaaaaaaaa'),
    Buffer.alloc(8),
    hex('02000c0044006f006d00610069006e00 01000c00530065007200760065007200 00000000'),
  );
  assert.deepEqual(response.subarray(0, 16), hex('68cd0ab851e51c96aabc927bebef6a1c'));
  assert.deepEqual(sessionBaseKey, hex('8de40ccadbc14a82f15cb0ad0de95ca3'));
  const sessionKey = Buffer.alloc(16, 0x55);
  assert.deepEqual(new Rc4(sessionBaseKey).update(sessionKey), hex('c5dad2544fc9799094ce1ce90bc9d03e'));
  assert.deepEqual(new NtlmSealing(sessionKey).seal(Buffer.from('Plaintext', 'utf16le')), {
    signature: hex('01000000 7fb38ec5c55d4976 00000000'),
    sealed: hex('54e50165bf1936dc996020c1811b0f06fb5f'),
  });
});

test('an answer that somebody has changed or sent again is not believed', () => {
  // Keys differ by direction, so what a client seals is none of a server's messages.
  const { signature, sealed } = new NtlmSealing(Buffer.alloc(16)).seal(Buffer.from('text'));
  assert.throws(() => new NtlmSealing(Buffer.alloc(16)).open(signature, sealed), /was changed on its way/);
});

test('a challenge is read as far as it goes', () => {
  const challenge = hex('0123456789abcdef');
  const start = Buffer.concat([
    Buffer.from('NTLMSSP\0'),
    hex('02000000 0000000030000000 33828ae2'),
    challenge,
  ]);
  const expected = { flags: 0xe28a8233, challenge, targetInfo: new Map() };
  assert.deepEqual(parseType2(start), expected);
  // Its target info would lie behind its end.
  assert.deepEqual(parseType2(Buffer.concat([start, hex('0000000000000000 0900090030000000')])), expected);
  const full = Buffer.concat([start, hex('0000000000000000 0a000a0030000000 01000200aabb 00000000')]);
  assert.deepEqual(parseType2(full).targetInfo, new Map([[1, hex('aabb')]]));

  assert.throws(() => parseType2(start.subarray(1)), { message: 'NTLM Type 2: bad signature' });
  start[8] = 3;
  assert.throws(() => parseType2(start), { message: 'NTLM Type 2: unexpected message type' });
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
