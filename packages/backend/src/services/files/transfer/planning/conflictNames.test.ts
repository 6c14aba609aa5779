import assert from 'node:assert/strict';
import { test } from 'node:test';
import { namesToTry } from './conflictNames.ts';

test('a taken name gets the next number of its row', () => {
  const cases: [name: string, next: string][] = [
    ['report.txt', 'report (1).txt'],
    ['report (3).txt', 'report (4).txt'],
    ['archive.tar.gz', 'archive.tar (1).gz'],
    ['.bashrc', '.bashrc (1)'],
    ['x (0).txt', 'x (1).txt'],
    ['(2)', '(2) (1)'],
    ['two\nlines (1)', 'two\nlines (2)'],
    ['x (9007199254740991)', 'x (1)'],
  ];
  for (const [name, next] of cases) assert.deepEqual([...namesToTry(name).take(2)], [name, next]);
});
