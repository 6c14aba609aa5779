/*
 * Checks which characters survive a cut and that the marker counts towards the limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clipTextMiddle, compactSingleLine } from './clipText.ts';

test('a text that is too long keeps its head and tail around a marker', () => {
  const digits = '0123456789'.repeat(10);
  assert.equal(clipTextMiddle(digits, 100), digits);
  // The marker takes 28 of 40 characters; of the other 12, ceil(0.64 * 12) = 8 are head and 4
  // tail.
  assert.equal(clipTextMiddle(digits, 40), '01234567\n...[truncated 60 chars]...\n6789');
  assert.equal(clipTextMiddle(digits, 10), '0123456789');
  assert.equal(clipTextMiddle(digits, 0), '');
  assert.equal(
    compactSingleLine(`  a\n\t b ${digits}`, 50),
    'a b 01234567890 ...[truncated 54 chars]... 3456789',
  );
});
