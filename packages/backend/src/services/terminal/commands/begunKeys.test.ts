import assert from 'node:assert/strict';
import { test } from 'node:test';
import { areHalfTyped, leaveText } from './begunKeys.ts';

const [UP, DOWN, DELETE] = ['\x1b[A', '\x1b[B', '\x1b[3~'];

test('a shell is asked about its line unless the keys tell that a text stands there', () => {
  for (const [keys, isText] of [
    ['ls', true],
    ['  ls', true],
    ['cd fooo\x7f\t\t', true],
    [`cd fo\t\t${DOWN}`, true],
    [`ls${UP}${UP}`, true],
    ['ls one\x17', true],
    ['ls \x17', false],
    ['ls \x1b.', true],
    ['ls\x12old\x07', true],
    ['', false],
    [' ', false],
    ['ab\x7f\x7f', false],
    ['🐛e\u0301\x7f\x7f', false],
    ['ls\x15', false],
    [`l${DELETE}`, false],
    ['ls\x1b', true],
    ['ls\x1b0d', true],
    ['ls\x1b0dd', false],
    ['ls\x01\x1bd', false],
    ['ls foo\x1b0D', false],
    ['rm fo\x1b\x1b', true],
    // In some shells this takes a whole word away.
    ['git\b', false],
    [`${UP}\t\t${DOWN}`, true],
    ['ls\x7f\x7f\t\t', false],
    // The answer to "Display all 3000 possibilities?" is none.
    ['\t\tn', false],
    [`${UP}${DOWN}`, false],
  ] as const)
    assert.equal(leaveText(keys), isText, JSON.stringify(keys));
});

test('no key goes into an open search or behind Ctrl-V', () => {
  for (const [keys, isHalfTyped] of [
    ['\x12', true],
    ['\x12ol\x7fd', true],
    [`\x12old${UP}`, true],
    ['\x16', true],
    ['\x12old\x07', false],
    ['\x12old\x1b', false],
    ['\x16\t', false],
    ['ls', false],
  ] as const)
    assert.equal(areHalfTyped(keys), isHalfTyped, JSON.stringify(keys));
});
