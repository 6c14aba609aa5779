import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rulePattern } from './rulePattern.ts';

test('rules match whole texts, stars any run, question marks one character', () => {
  const cases: [rule: string, matching: string[], other: string[]][] = [
    ['ls', ['ls'], ['ls -la', 'lsblk', 'LS', '']],
    ['ls *', ['ls', 'ls -la', 'ls '], ['lsblk', 'cat ls']],
    ['ls*', ['ls', 'ls -la', 'lsblk'], ['cat ls']],
    ['cat ?', ['cat a', 'cat 😀', 'cat \n'], ['cat ab', 'cat ']],
    ['echo [x].$(a)', ['echo [x].$(a)'], ['echo x.$(a)', 'echo [x]x$(a)']],
    ['*', ['', 'a\nb'], []],
    ['a*b*c', ['abc', 'a-b-b-c', 'abcbc'], ['ab', 'acb', 'abcd']],
    ['a*?b', ['axb', 'axxb', 'abb'], ['ab']],
    ['ab*ba', ['abba', 'ab-ba'], ['aba']],
  ];
  for (const [rule, matching, other] of cases) {
    for (const text of matching) assert.ok(rulePattern(rule).test(text), `${rule} matches ${text}`);
    for (const text of other) assert.ok(!rulePattern(rule).test(text), `${rule} does not match ${text}`);
  }
});

test('a rule of many stars costs one pass over a long text', () => {
  const text = 'ab '.repeat(33_000);
  const started = performance.now();
  assert.ok(!rulePattern(`${'*a?b*b a'.repeat(20)}*never`).test(text));
  assert.ok(!rulePattern(`*${'a*'.repeat(200)}c`).test(text));
  assert.ok(rulePattern(`*${'a*'.repeat(200)} `).test(text));
  // One pass takes milliseconds; trying every placement would outlast any patience.
  assert.ok(performance.now() - started < 5000);
});
