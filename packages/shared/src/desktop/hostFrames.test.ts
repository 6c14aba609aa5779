/*
 * Sends frames through encoding, UTF-8 bytes and decoding, and compares what comes out with what
 * went in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeHostFrame, encodeHostFrame } from './hostFrames.ts';
import type { HostFrame } from './wire.ts';

test('every frame arrives as it was sent, through the bytes of a socket', () => {
  const long = '\x1b[32m"ü"\\ 中🙂\x00\r\n+{}\n'.repeat(200);
  const output = (data: string): HostFrame => ({
    type: 'push',
    channel: 'terminal:data',
    payload: { terminalId: 'a\n', data, offset: 7 },
  });
  const frames: HostFrame[] = [
    output('a'),
    output(long),
    output(`${long}\ud83d`),
    { type: 'push', channel: 'terminal:exit', payload: { data: long } },
    { type: 'answer', id: 1, value: long },
  ];
  for (const frame of frames) {
    assert.deepEqual(decodeHostFrame(Buffer.from(encodeHostFrame(frame)).toString()), frame);
  }
  // Proves that the plain form was used: JSON escapes would add 16 characters to each of the 200
  // repeats, 3,200 in all.
  assert.ok(encodeHostFrame(output(long)).length < long.length + 100);
});
