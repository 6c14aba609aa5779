/*
 * Compares typed numbers with the strings that `plainNumber` makes of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { plainNumber } from './plainNumber.ts';

test('a comma is the decimal point, unless it groups thousands', () => {
  // In '0,075' the comma is decimal, since no group starts with 0.
  const typed = ['2,5', '0,075', '-2,5', ' ２．５ ', '1,000', '1,000,0', '1,250,000.5', 'abc', ''];
  const plain = ['2.5', '0.075', '-2.5', '2.5', '1000', '10000', '1250000.5', 'abc', ''];
  assert.deepEqual(typed.map(plainNumber), plain);
});
