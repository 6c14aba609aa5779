import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ChunkedRingBuffer, makeRingBuffer } from './ChunkedRingBuffer.ts';

test('the buffer holds exactly the last text, whatever the pieces', () => {
  const buffer = new ChunkedRingBuffer({ maxSize: 1000, chunkSize: 256 });
  let all = '';
  for (let round = 0; round < 400; round++) {
    const piece = String(round).repeat((round * 7) % 90);
    buffer.append(piece);
    all += piece;
    assert.equal(buffer.content(), all.slice(-1000));
    assert.equal(buffer.size(), Math.min(1000, all.length));
    assert.equal(buffer.offset, all.length);
    assert.equal(buffer.contentFrom(all.length - 300), all.slice(-300));
  }
  assert.ok(buffer.chunkCount() <= 5);
});

test('limits that make no sense are raised, and long text is cut into pieces', () => {
  const tiny = new ChunkedRingBuffer({ maxSize: 0, chunkSize: 1 });
  tiny.append('abc');
  assert.equal(tiny.content(), 'c');

  const buffer = new ChunkedRingBuffer();
  buffer.append('x'.repeat(40_000));
  assert.equal(buffer.chunkCount(), 3);
});

test("a tab's view of its offset cannot be changed from outside", () => {
  const view = makeRingBuffer(10);
  view.append('hello');
  view.offset = 0;
  assert.equal(view.offset, 5);
});
