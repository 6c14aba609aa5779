/*
 * Checks which differences count as drift, that failing callbacks do not spoil a check, and that
 * the line hash stays within unsigned 32 bits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hashLines } from './configLines.ts';
import { DriftDetector } from './DriftDetector.ts';

test('drift is a line that only one side has, and reaches both callbacks even when they fail', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const onDrift = t.mock.fn(() => assert.fail());
  const proposeChange = t.mock.fn(async () => assert.fail());
  const detector = new DriftDetector({
    render: ({ expected }) => String(expected),
    getActual: async ({ actual }) => String(actual),
    onDrift,
    proposeChange,
  });
  // No drift: order, repeats, trailing blanks, empty lines and ignored lines do not count, and the
  // invalid pattern "(" does no harm.
  detector.upsert({
    expected: 'a  \r\nb\n\n! saved 1',
    actual: 'b\na\na\n! saved 2',
    ignorePatterns: ['(', 'saved \\d'],
  });
  // Backtracking through this pattern would take exponential time on such a line, yet the check
  // has to finish.
  detector.upsert({
    expected: `${'a'.repeat(80)}!`,
    actual: `${'a'.repeat(80)}!`,
    ignorePatterns: ['^(a+)+$'],
  });
  const { id } = detector.upsert({ expected: 'a\nb\nb\nc', actual: 'a\n c\nc' });
  assert.deepEqual(
    (await detector.checkAll()).map(({ drifted }) => drifted),
    [false, false, true],
  );
  // Leading blanks do count, and a missing line is listed as often as it occurred.
  assert.deepEqual(detector.lastResult(id)?.added, [{ line: ' c', kind: 'added' }]);
  assert.deepEqual(detector.lastResult(id)?.removed, Array(2).fill({ line: 'b', kind: 'removed' }));
  assert.deepEqual([onDrift.mock.callCount(), proposeChange.mock.callCount()], [1, 1]);
});

test('the hash wraps at 32 bits and has no sign', () => {
  // "a" and "b" give 97·31² + 10·31 + 98 = 93,625, which is "208p" in base 36.
  const hashes = [[], ['abc'], ['a', 'b'], ['polygenelubricants']].map(hashLines);
  assert.deepEqual(hashes, ['0', '22ci', '208p', (2 ** 31).toString(36)]);
});
