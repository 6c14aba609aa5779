/*
 * Reads one transcript with a part size of 5000 characters and checks which messages come back and
 * how many remain before them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { takeTranscriptPart } from './takeTranscriptPart.ts';

test('a transcript of any size is read from its end in parts, and one that is cut meanwhile to its end again', () => {
  const messages = ['a', 'b', 'c', 'large', 'd'].map(
    (id): UiMessage => ({
      id,
      role: 'user',
      type: 'text',
      content: id === 'large' ? '\x1b'.repeat(1000) : id,
      timestamp: 1,
    }),
  );
  // An escape character takes six characters in JSON, so 'large' alone exceeds 5000. From the end,
  // 'd' and 'large' fill the part and 3 remain; before 'large', the three short ones fit together.
  const cases: [beforeId: string | null, ids: string, earlierCount: number][] = [
    [null, 'large d', 3],
    ['large', 'a b c', 0],
    ['a', '', 0],
    ['gone', 'large d', 3],
  ];
  for (const [beforeId, ids, earlierCount] of cases) {
    const part = takeTranscriptPart(messages, beforeId, 5000);
    assert.deepEqual([part.messages.map(({ id }) => id).join(' '), part.earlierCount], [ids, earlierCount]);
  }
});
