import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoredChatMessage } from '@tovrel/shared/chat/chatSessions.ts';
import {
  buildSnippet,
  extractMessageText,
  findMatches,
  type SearchableSession,
  searchChatHistory,
  searchChatHistoryBounded,
} from './historySearch.ts';

function createSession(id: string, updatedAt: number, title: string, ...texts: string[]): SearchableSession {
  const messages = texts.map((content, index): StoredChatMessage => {
    return { id: `${id}-${index}`, type: 'human', data: { type: 'human', data: { content } } };
  });
  return { id, updatedAt, title, messages };
}

test('hits ignore letter case, do not overlap, and can be held to whole words', () => {
  const cases: [text: string, query: string, wholeWord: boolean, offsets: number[]][] = [
    ['Disk full, disks and ramdisk: DISK-1.', 'disk', false, [0, 11, 24, 30]],
    ['Disk full, disks and ramdisk: DISK-1.', 'disk', true, [0, 30]],
    ['aaaa', 'aa', false, [0, 2]],
    ['a.b and axb', 'a.b', true, [0]],
    ['run -v or x-v', '-v', true, [11]],
    // The first letter grows when it is lower-cased; the hit must not move.
    ['İzmir disk', 'disk', false, [6]],
    ['text', '', false, []],
  ];
  for (const [text, query, wholeWord, offsets] of cases) {
    const found = findMatches(text, query, wholeWord);
    assert.deepEqual(
      found.map((match) => match.offset),
      offsets,
      `${query} in ${text}`,
    );
  }
});

test('a snippet is one line of the text around its hit', () => {
  const text = `${'a'.repeat(100)}\n\t disk  ${'b'.repeat(100)}`;
  assert.equal(buildSnippet(text, 103, 4), `…${'a'.repeat(57)} disk ${'b'.repeat(58)}…`);
  assert.equal(buildSnippet(' the disk ', 5, 4), 'the disk');
});

test('only what a message says is searched', () => {
  const parts = ['a', { type: 'image_url' }, { type: 'text', text: 'b' }];
  const cases: [record: unknown, text: string][] = [
    [{ type: 'ai', data: { content: 'said', tool_calls: [{ name: 'hidden' }] } }, 'said'],
    [{ type: 'ai', data: { type: 'ai', data: { content: parts } } }, 'a  b'],
    [{ type: 'ai', data: { content: null } }, ''],
    [null, ''],
  ];
  for (const [record, text] of cases) assert.equal(extractMessageText(record), text);
});

test('sessions rank by hits, then by age; only the search of a store counts title hits in its total', async () => {
  const sessions = [
    createSession('old', 1, 'Disk', 'one disk'),
    createSession('new', 2, 'Disk', 'one disk'),
    createSession('most', 0, 'Talk', 'disk disk', 'disk disk disk'),
    createSession('title', 3, 'About a disk'),
    createSession('none', 4, 'Nothing', 'here'),
  ];
  const result = searchChatHistory(sessions, ' disk ', { sessionLimit: 3 });
  assert.deepEqual(
    result.sessions.map(({ sessionId, matchCount, matches }) => [sessionId, matchCount, matches.length]),
    [
      ['most', 5, 3],
      ['new', 2, 1],
      ['old', 2, 1],
    ],
  );
  assert.deepEqual(
    [result.query, result.totalSessions, result.totalMatches, result.truncated],
    ['disk', 4, 7, true],
  );

  const load = (id: string) => sessions.find((session) => session.id === id);
  const listed = [...sessions, { id: 'deleted meanwhile' }];
  const bounded = await searchChatHistoryBounded(() => listed, load, 'disk', { sessionLimit: 3 });
  assert.deepEqual(bounded, { ...result, totalMatches: 10 });
  const untitled = await searchChatHistoryBounded(() => listed, load, 'disk', { includeTitles: false });
  assert.deepEqual([untitled.totalSessions, untitled.totalMatches, untitled.truncated], [3, 7, false]);
});

test('a blank query finds nothing and reads nothing', async () => {
  const unread = () => assert.fail('The store was read.');
  const empty = { query: '', totalSessions: 0, totalMatches: 0, sessions: [], truncated: false };
  assert.deepEqual(await searchChatHistoryBounded(unread, unread, ' \n'), empty);
  assert.deepEqual(searchChatHistory([createSession('a', 1, 'Title', 'text')], ' '), empty);
});
