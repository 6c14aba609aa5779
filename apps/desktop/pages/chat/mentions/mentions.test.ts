/*
 * Checks the rules of the mention helpers on plain values, with no store or rendering: which
 * values survive as a token, where a mention begins in a line, and how suggestions are ordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findMentionStart } from '../composer/getMentionInfo.ts';
import { rankMentionSuggestions } from './mentionSuggestions.ts';
import { type Mention, readsBack, toMentionToken } from './mentionTags.ts';

test('a value becomes a token only when the agent would read that value', () => {
  const reads = (mention: Mention) => readsBack(toMentionToken(mention));
  for (const name of ['/a#]b', '/a##b', '/a#', '/a\nb', '/a ', '', '/[MENTION_SKILL:#x']) {
    assert.equal(reads({ type: 'file', name }), false, name);
  }
  assert.equal(reads({ type: 'terminal', name: 'a##b', id: 'ssh-1' }), false);
  assert.ok(reads({ type: 'terminal', name: 'web#1', id: 'ssh-1' }));
  assert.ok(reads({ type: 'pass-chat', name: '[MENTION_FILE:#/a#] \uD83D', id: '7f' }));
});

test('only an "@" at the start, behind a blank or a bracket begins a mention', () => {
  const cases: [line: string, start: number, before?: string][] = [
    ['@', 0],
    ['see (@web', 5],
    ['看（@web', 2],
    ['\uFEFF@web', 1],
    ['@web 1 and @db', 11],
    ['@ops@web', 0],
    ['why does ssh root@local', -1],
    ['@web: root@local', 0],
    ['at 5 @ noon', -1],
    ['@local', -1, 'ssh root'],
    ['local', -1, '@'],
    ['@local', 0, 'ssh '],
  ];
  for (const [line, start, before] of cases) assert.equal(findMentionStart(line, before), start, line);
});

test('suggestions: the chats first, then what begins with the query, then the shorter', () => {
  const candidates = ['dev-web', 'web2', 'Web', 'a-web', 'spa'].map(
    (name): Mention => ({ type: 'skill', name }),
  );
  const names = (query: string) =>
    rankMentionSuggestions(candidates, query)
      .map(({ name }) => name)
      .join();
  // "WEB" matches without regard to case, and a-web (5 characters) precedes dev-web (7). "pa" is
  // found in "pass chat" as well as in spa.
  assert.deepEqual(['WEB', 'pa', 'xyz'].map(names), ['Web,web2,a-web,dev-web', 'Pass Chat,spa', '']);
});
