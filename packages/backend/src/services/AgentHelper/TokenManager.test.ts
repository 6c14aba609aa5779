/*
 * Pins down the token estimates, the overflow limit and the choice of tool results to label. The
 * cases sit right at the thresholds, with text lengths picked so that four characters make one
 * token.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatContentPart, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { TokenManager } from './TokenManager.ts';

const tool = (characters: number, name = 'exec_command'): ChatMessage => ({
  type: 'tool',
  data: { content: 'x'.repeat(characters), name, tool_call_id: name },
});
/**
 * Fills the ten protected places while adding nothing: one character rounds to 0 tokens.
 */
const recent = Array.from({ length: 10 }, () => tool(1));
const labelled = (messages: readonly ChatMessage[]) =>
  messages.flatMap((message, index) => (TokenManager.hasPruneLabel(message) ? [index] : []));

test('a picture counts without its data', () => {
  const picture: ChatContentPart = {
    type: 'image_url',
    image_url: { url: `data:image/png;base64,${'A'.repeat(8_000_000)}` },
  };
  const content: ChatContentPart[] = [{ type: 'text', text: 'x'.repeat(4000) }, picture];
  // The text gives 1000 tokens and the picture's part without its image_url 20 characters, so 5
  // more; counting the data would add about 2 million.
  const estimate = TokenManager.estimateMessages([{ type: 'human', data: { content } }]);
  assert.ok(estimate >= 1000 && estimate < 1100, String(estimate));
});

test('the limit counts less the room for the answer, and an unknown one never overflows', () => {
  // The reserve is the smaller of 10000 and a quarter of the limit, here 10000, so 90000 still
  // fits.
  assert.equal(TokenManager.isOverflow(90_000, 100_000), false);
  assert.equal(TokenManager.isOverflow(90_001, 100_000), true);
  assert.equal(TokenManager.isOverflow(90_001, 0), false);
});

test('old tool results are labelled when that frees more than 20000 tokens', () => {
  const summary: ChatMessage = {
    type: 'human',
    data: { content: '', additional_kwargs: { last_compaction: true } },
  };
  // 80000 characters are exactly 20000 tokens, which is not enough; 80004 give 20001. The numbers
  // expected are indexes into the history, and in the last case the result before the summary
  // stays unlabelled because the search stops there.
  const cases: [name: string, history: ChatMessage[], expected: number[]][] = [
    ['too few results', recent, []],
    ['exactly the minimum', [tool(80_000), ...recent], []],
    ['more than the minimum', [tool(80_004), ...recent], [0]],
    ['the sum of two', [tool(40_000), tool(40_004), ...recent], [0, 1]],
    ['a skill counts among the newest ten', [tool(80_004), tool(1, 'skill'), ...recent.slice(1)], [0]],
    ['an old skill', [tool(80_004, 'skill'), ...recent], []],
    ['hidden by a summary', [tool(80_004), summary, tool(80_004), ...recent], [2]],
  ];
  for (const [name, history, expected] of cases) {
    const before = structuredClone(history);
    const result = TokenManager.applyPruneLabels(history);
    assert.deepEqual(labelled(result.messages), expected, name);
    assert.deepEqual(history, before, name);
    // The caller gets its own list back exactly when nothing was labelled.
    assert.equal(result.messages === history, expected.length === 0, name);
  }

  const first = TokenManager.applyPruneLabels([tool(80_004), ...recent]);
  const second = TokenManager.applyPruneLabels([...first.messages, tool(80_004), ...recent]);
  // The ten small results have now left the protected places, so they are labelled along with the
  // new large one: 11, and 12 with the earlier label.
  assert.deepEqual([second.newlyTaggedCount, second.totalTaggedCount], [11, 12]);
  // A message labelled before is passed on as the same object, not copied again.
  assert.equal(second.messages[0], first.messages[0]);
});
