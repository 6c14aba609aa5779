/*
 * Checks the order in which free names are tried: the name itself, then its successor.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { namesToTry } from './conflictNames.ts';

test('a taken name gets the next number of its row', () => {
  // The long names test the limit of 255 bytes: ' (1)' leaves 251, which hold 125 of the two-byte
  // 'ä'.
  const cases: [name: string, next: string][] = [
    ['report.txt', 'report (1).txt'],
    ['report (3).txt', 'report (4).txt'],
    ['archive.tar.gz', 'archive.tar (1).gz'],
    ['.bashrc', '.bashrc (1)'],
    ['x (0).txt', 'x (1).txt'],
    ['(2)', '(2) (1)'],
    ['two\nlines (1)', 'two\nlines (2)'],
    ['x (9007199254740991)', 'x (1)'],
    [`${'a'.repeat(250)}.txt`, `${'a'.repeat(247)} (1).txt`],
    [`${'ä'.repeat(127)}`, `${'ä'.repeat(125)} (1)`],
    [`${'😀'.repeat(62)}.conf`, `${'😀'.repeat(61)} (1).conf`],
    [`a.${'b'.repeat(252)}`, `a.${'b'.repeat(249)} (1)`],
  ];
  for (const [name, next] of cases) assert.deepEqual([...namesToTry(name).take(2)], [name, next]);
});
