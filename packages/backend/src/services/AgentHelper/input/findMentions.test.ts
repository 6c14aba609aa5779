/*
 * Checks which mentions findMentions extracts from a text for a given kind, and that badly formed
 * input does not make it slow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findMentions, type MentionFields, type MentionKind } from './findMentions.ts';

test('a mention ends at the first mark that completes it', () => {
  // A skill name may contain "##", whereas a tab needs it before the id: "root@db:~###2" splits at
  // the last two marks into "root@db:~#" and "2". A line break inside a file mention voids it.
  const cases: [kind: MentionKind, text: string, expected: MentionFields[]][] = [
    ['SKILL', '[MENTION_SKILL:#a##b#] [MENTION_SKILL:#c #]', [['a##b'], ['c ']]],
    ['FILE', '[MENTION_FILE:#/a#][MENTION_FILE:#/b c##c#]', [['/a'], ['/b c', 'c']]],
    ['FILE', '[MENTION_FILE:#/a#] ## #]', [['/a']]],
    ['FILE', '[MENTION_FILE:#/draft##]', [['/draft#']]],
    ['FILE', '[MENTION_FILE:#/a\n#] [MENTION_FILE:#', []],
    [
      'TAB',
      '[MENTION_TAB:#web##1#] and [MENTION_TAB:#root@db:~###2#]',
      [
        ['web', '1'],
        ['root@db:~#', '2'],
      ],
    ],
    ['TAB', '[MENTION_TAB:#a [#] b##1#]', [['a [#] b', '1']]],
    ['TAB', '[MENTION_TAB:#web#]', []],
    ['PASS_CHAT', '[MENTION_PASS_CHAT:#id##A%20b#] [MENTION_PASS_CHAT:#id2#]', [['id', 'A%20b'], ['id2']]],
  ];
  for (const [kind, text, expected] of cases) assert.deepEqual(findMentions(text, kind), expected, text);
});

test('text that only looks like mentions does not hold up the process', () => {
  for (const kind of ['SKILL', 'TAB', 'FILE', 'PASS_CHAT'] as const) {
    // None of the 50,000 openings is ever closed, so a search that ran to the end of the text from
    // each would take very long.
    for (const rest of ['a##', '', '##'.repeat(10)]) {
      assert.deepEqual(findMentions(`[MENTION_${kind}:#${rest}`.repeat(50_000), kind), []);
    }
  }
});
