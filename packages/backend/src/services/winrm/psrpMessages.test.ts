import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fragmentMessages, guidLe, MessageAssembler, MSG, NIL_UUID, psrpMessage } from './psrpMessages.ts';

const POOL = '00112233-4455-6677-8899-AABBCCDDEEFF';
const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');

test('messages are little-endian, fragments big-endian, and GUIDs both', () => {
  assert.deepEqual(guidLe(POOL), hex('33221100 5544 7766 8899 AABBCCDDEEFF'));
  const message = psrpMessage(MSG.SESSION_CAPABILITY, POOL, NIL_UUID, 'ö');
  assert.deepEqual(
    message,
    Buffer.concat([hex('02000000 02000100'), guidLe(POOL), Buffer.alloc(16), hex('c3b6')]),
  );
  const { blob, nextObjectId } = fragmentMessages([hex('aabb'), hex('cc')], 7);
  assert.deepEqual(
    blob,
    hex(
      '0000000000000007 0000000000000000 03 00000002 aabb  0000000000000008 0000000000000000 03 00000001 cc',
    ),
  );
  assert.equal(nextObjectId, 9);
});

test('a message fills one fragment to the brim before it takes another', () => {
  const headers = (length: number) => {
    const { blob } = fragmentMessages([Buffer.alloc(length)], 1);
    const found = [];
    for (let at = 0; at < blob.length; at += 21 + blob.readUInt32BE(at + 17)) {
      found.push([Number(blob.readBigUInt64BE(at + 8)), blob[at + 16], blob.readUInt32BE(at + 17)]);
    }
    return found;
  };
  assert.deepEqual(headers(32_747), [[0, 3, 32_747]]);
  assert.deepEqual(headers(32_748), [
    [0, 1, 32_747],
    [1, 2, 1],
  ]);
});

test('messages come together however their fragments are mixed', () => {
  const bodies = ['first '.repeat(20), 'größer '.repeat(20)];
  const fragments = bodies.map((body, index) => {
    const message = psrpMessage(MSG.PIPELINE_OUTPUT, POOL, NIL_UUID, `\uFEFF${body}`);
    // Every fragment carries ten bytes, so some end within a character.
    const { blob } = fragmentMessages([message], index + 1, 31);
    return Array.from({ length: Math.ceil(blob.length / 31) }, (_, at) =>
      blob.subarray(31 * at, 31 * (at + 1)),
    );
  });
  const assembler = new MessageAssembler();
  const received = [];
  for (let at = 0; fragments.some((own) => at < own.length); at++) {
    const data = Buffer.concat(fragments.flatMap((own) => own[at] ?? []));
    received.push(...assembler.unfragmentMessages(data));
  }
  assert.deepEqual(
    received,
    bodies.map((data) => ({ type: MSG.PIPELINE_OUTPUT, data })),
  );
});
