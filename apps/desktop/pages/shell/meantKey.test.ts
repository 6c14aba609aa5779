/*
 * Checks `meantKey` with pairs of a character and its key's place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { meantKey } from './meantKey.ts';

test('a letter of another script stands for the Latin one at its place, and every other key for itself', () => {
  // `Z` on `KeyY` stays, being Latin already; `х` on `BracketLeft` stays because no letter's place
  // matches there.
  for (const [key, code, meant] of [
    ['ы', 'KeyS', 's'],
    ['Ф', 'KeyA', 'a'],
    ['φ', 'KeyF', 'f'],
    ['ד', 'KeyS', 's'],
    ['ر', 'KeyV', 'v'],
    ['Z', 'KeyY', 'z'],
    ['é', 'Digit2', 'é'],
    [';', 'KeyZ', ';'],
    ['х', 'BracketLeft', 'х'],
    ['Delete', 'Delete', 'Delete'],
  ] as const)
    assert.equal(meantKey({ key, code }), meant, key);
});
