/*
 * Checks how a stored history is reduced to what a model request carries, from the whole view down
 * to the content of a single message. Plain objects stand in for messages, and much of the
 * checking is about identity: what needs no change must come back as the same object, and what
 * does change must be a copy. The last test follows the reduced messages through the retrying
 * call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatContent, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { invokeWithRetryAndSanitizedInput } from '../client/sanitizedModelCall.ts';
import { buildDynamicRequestHistory, sanitizeMessageContentForTextOnlyModel } from './requestHistory.ts';

const message = (type: string, content: ChatContent, additional_kwargs = {}): ChatMessage => ({
  type,
  data: { content, additional_kwargs },
});
const IMAGE = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AAAA' } };
const NOTE = '[Image content omitted because the target model does not support image inputs.]';

test('a model sees the system messages and what follows the newest summary', () => {
  const summary = () => message('human', 'summary', { last_compaction: true });
  const pruned = message('tool', '12345678', { _korvashPrune: true });
  const history = [
    message('system', 'a'),
    message('system', 'b'),
    message('human', 'old'),
    summary(),
    message('ai', 'older'),
    summary(),
    message('system', 'notice'),
    pruned,
    message('human', [IMAGE]),
  ];
  // Of the nine messages, indexes 2 to 4 fall away because the summary at 5 is the newest, which
  // leaves six.
  const view = buildDynamicRequestHistory(history);
  assert.deepEqual(view.slice(0, 4), [history[0], history[1], history[5], history[6]]);
  // Eight characters are reported as about 2 tokens, and the copy keeps its prune label.
  assert.deepEqual(view[4]!.data, {
    ...pruned.data,
    content: '[Content Pruned by TokenManager] Original length: ~2 tokens.',
  });
  // Without options the picture stays, since only an explicit false removes it.
  assert.equal(view[5], history[8]);
  assert.equal(view.length, 6);
  // The stored message keeps its full text, so the pruning can still be taken back later.
  assert.equal(pruned.data.content, '12345678');

  const plain = history.slice(0, 3);
  assert.equal(buildDynamicRequestHistory(plain, { modelSupportsImage: false }), plain);
});

test('a model that cannot see gets the text around the pictures', () => {
  const text = (value: string) => ({ type: 'text' as const, text: value });
  const other = { type: 'file', file: {} } as unknown as typeof IMAGE;
  // Blank text counts as no text and gives the note, while a part of another kind keeps the list a
  // list.
  const cases: [ChatContent, ChatContent][] = [
    [[text('a'), IMAGE, text('b')], 'ab'],
    [[IMAGE], NOTE],
    [[text('  '), IMAGE], NOTE],
    [[IMAGE, other], [other]],
  ];
  for (const [content, expected] of cases) {
    assert.deepEqual(sanitizeMessageContentForTextOnlyModel(content), { content: expected, changed: true });
  }
  const untouched = [text('a'), other];
  assert.equal(sanitizeMessageContentForTextOnlyModel(untouched).content, untouched);
});

test('every attempt gets the reduced messages, and each retry is announced', async () => {
  const messages = [
    message('ai', 'a', { __raw_response: [{}], reasoning_content: 'r' }),
    message('human', [IMAGE]),
  ];
  const seen: (readonly ChatMessage[])[] = [];
  const retries: number[] = [];
  const answer = await invokeWithRetryAndSanitizedInput({
    helpers: {
      // Calls the function twice even though the first attempt succeeds, so both inputs can be
      // compared.
      async invokeWithRetry(fn) {
        await fn(0);
        return fn(1);
      },
    },
    messages,
    modelSupportsImage: false,
    // The push returns the new length, which is why the second attempt answers 2.
    operation: async (input) => seen.push(input),
    onRetry: (attempt) => retries.push(attempt),
  });
  assert.equal(answer, 2);
  assert.deepEqual(retries, [1]);
  const expected = [message('ai', 'a', { reasoning_content: 'r' }), message('human', NOTE)];
  assert.deepEqual(seen, [expected, expected]);
});
