/*
 * Runs edits through `applyEdit` with the line end that `prevailingLineEnd` picks for the file,
 * and compares the resulting file text exactly. `toEditorText` must then lead from that result
 * back to the edited text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyEdit, prevailingLineEnd, toEditorText } from './lineEnds.ts';

test('an edit leaves the ends of all other lines as they were', () => {
  // "|" is the caret after the edit.
  const cases = [
    ['a\r\nb\r\n', 'a\nx\n|b\n', 'a\r\nx\r\nb\r\n'],
    ['a\r\nb', 'a|b', 'ab'],
    ['a\rb\r', 'a\n\n|b\n', 'a\r\rb\r'],
    ['a\r\n\nb', 'a|\nb', 'a\nb'],
    ['a\r\n\nb', 'a\n|b', 'a\r\nb'],
    ['a\nb\nc\r\n', 'a\n\n|b\nc\n', 'a\n\nb\nc\r\n'],
    ['a\rx\nb', 'a\n|\nb', 'a\r\r\nb'],
    ['a\nb\r\nc\r\nd', 'A\nb\nc\nd|', 'A\nb\r\nc\r\nd'],
    ['a\r\nb', '|', ''],
    ['a', 'a\n|', 'a\n'],
  ];
  for (const [file, marked, expected] of cases) {
    const edited = marked.replace('|', '');
    // `edited` is `marked` without its marker, so the marker's index is also the caret's offset in
    // `edited`.
    const result = applyEdit(file, edited, marked.indexOf('|'), prevailingLineEnd(file));
    assert.equal(result, expected, JSON.stringify(marked));
    assert.equal(toEditorText(result), edited);
  }
});
