/*
 * Checks the search helpers as a find bar would chain them: matches cut a text into segments, an
 * index steps through the results, and a key press opens the search.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cycleSearchIndex,
  findTextMatches,
  isFindShortcutEvent,
  splitTextForHighlights,
} from './textFind.ts';

test('matches are marked where they stand, whatever the case, and never overlap', () => {
  // Brackets mark the matched segments. In "aaaaa" the search goes on at the end of each match, so
  // it finds 0 to 2 and 2 to 4 and leaves the last letter plain.
  const cases = [
    ['Hello hello', 'HELLO', '[Hello] [hello]'],
    ['aaaaa', 'aa', '[aa][aa]a'],
    ['İİ disk full', 'disk', 'İİ [disk] full'],
    ['ΟΔΟΣΤΡΩΜΑ', 'ΟΔΟΣ', '[ΟΔΟΣ]ΤΡΩΜΑ'],
    ['a.c abc', '.', 'a[.]c abc'],
    ['abc', '', 'abc'],
    ['abc', 'abcd', 'abc'],
  ];
  for (const [text, query, expected] of cases) {
    const segments = splitTextForHighlights(text, findTextMatches(text, query));
    assert.equal(
      segments.map((segment) => (segment.match ? `[${segment.text}]` : segment.text)).join(''),
      expected,
    );
    // Matches at the start, at the end or side by side must leave no empty segment between them.
    assert.ok(segments.every((segment) => segment.text));
  }
});

test('stepping goes round, and starts at an end from outside', () => {
  // With three results, -1 and 7 lie outside. Going back from 0 gives (0 + 2) % 3 = 2.
  const from = [-1, 0, 2, 7];
  assert.deepEqual(
    from.map((index) => cycleSearchIndex(index, 3, 'next')),
    [0, 1, 0, 0],
  );
  assert.deepEqual(
    from.map((index) => cycleSearchIndex(index, 3, 'previous')),
    [2, 2, 1, 2],
  );
  assert.equal(cycleSearchIndex(0, 0, 'next'), -1);
});

test('the find shortcut takes Caps Lock, but neither Shift nor Alt, nor Ctrl and Cmd together', () => {
  // A capital F without Shift is what Caps Lock produces.
  const press = { key: 'F', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  const changes = [
    {},
    { ctrlKey: false, metaKey: true },
    { metaKey: true },
    { shiftKey: true },
    { altKey: true },
    { ctrlKey: false },
  ];
  assert.deepEqual(
    changes.map((change) => isFindShortcutEvent({ ...press, ...change })),
    [true, true, false, false, false, false],
  );
});
