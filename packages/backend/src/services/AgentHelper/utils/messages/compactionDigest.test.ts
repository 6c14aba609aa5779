/*
 * Checks the digest's layout and its choice of entries under a tight budget. The digest is split
 * at blank lines or searched for headings, so the tests see the same text that a model would get.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { USER_INPUT_TAG } from '../../messageTags.ts';
import { buildDeterministicCompactionDigest } from './compactionDigest.ts';

const message = (type: string, content: string, additional_kwargs = {}): ChatMessage => ({
  type,
  data: { content, additional_kwargs },
});
const digestOf = (messages: ChatMessage[], maxChars?: number) =>
  buildDeterministicCompactionDigest({
    messages,
    totalMessageCount: 60,
    protectedTailMessageCount: 9,
    maxChars,
  });

test('each message stands under its position and kind, with its middle cut out', () => {
  const { digest } = digestOf([
    message('system', 'You are the agent.'),
    message('human', `${USER_INPUT_TAG}${'r'.repeat(2000)}`),
    message('ai', ' \n'),
    message('ai', `${'h'.repeat(500)}${'t'.repeat(500)}`),
    message('tool', 'gone', { _korvashPrune: true }),
    message('human', `WHAT_HAVE_DONE_IN_THE_PAST:\n${USER_INPUT_TAG}${'q'.repeat(1000)}`, {
      last_compaction: true,
    }),
  ]);
  // The blank third message yields no entry, hence 5 entries for 6 messages, while the positions
  // in the headings still count it.
  const [header, ...entries] = digest.split('\n\n');
  assert.deepEqual(header!.split('\n').slice(1, 5), [
    'Original backend messages: 60.',
    'Compacted prefix messages represented here: 6.',
    'Protected tail messages kept verbatim after this summary: 9.',
    'Selected digest entries: 5; omitted digest entries: 0.',
  ]);
  // The request keeps its 2000 letters because the first one may have 3000 characters. The answer
  // of 1000 is cut to 520: 315 from the start, 29 for the mark and 176 from the end.
  assert.deepEqual(entries.slice(0, 4), [
    '[1/6 system]\nYou are the agent.',
    `[2/6 human]\n${USER_INPUT_TAG}${'r'.repeat(2000)}`,
    `[4/6 ai]\n${'h'.repeat(315)}\n...[truncated 480 chars]...\n${'t'.repeat(176)}`,
    '[5/6 tool pruned]\ngone',
  ]);
  assert.match(entries[4]!, /^\[6\/6 human last_compaction\]\n/);
  assert.equal(entries[4]!.length, '[6/6 human last_compaction]\n'.length + 900, 'a summary is no request');
});

test('under a small budget the first request stays, then the newest that fit', () => {
  // The 500 is raised to 2000, which leaves 1100 for entries. After the request, position 5 takes
  // 22 and position 4 takes 851; position 3 needs another 851 and is passed over, but position 2
  // with its 22 still fits.
  const long = (sign: string) => message('tool', sign.repeat(840));
  const { digest, selectedEntryCount, omittedEntryCount } = digestOf(
    [
      message('human', `${USER_INPUT_TAG}first`),
      message('ai', 'short and old'),
      long('a'),
      long('b'),
      message('ai', 'short and new'),
    ],
    500,
  );
  const headings = [...digest.matchAll(/^\[(\d)\/5/gm)].map(([, position]) => position);
  assert.deepEqual(headings, ['1', '2', '4', '5']);
  assert.deepEqual([selectedEntryCount, omittedEntryCount], [4, 1]);
  assert.ok(digest.length <= 2000);

  // The request stays under its own limit of 3000 but not under the 1100 left for entries, so it
  // is clipped to that room and nothing remains for 'new'.
  const flooded = digestOf(
    [message('human', `${USER_INPUT_TAG}${'x'.repeat(2900)}`), message('ai', 'new')],
    2000,
  );
  assert.equal(flooded.selectedEntryCount, 1);
  assert.match(flooded.digest, /\[1\/2 human\]\nUSER_REQUEST_IS:\nx+\n\.\.\.\[truncated/);
});
