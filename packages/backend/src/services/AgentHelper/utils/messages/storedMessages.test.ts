/*
 * Checks the three repairs that a stored history can go through: dropping malformed records,
 * removing tool calls without a result, and undoing pruning and compaction after a cut. Each
 * repair has to return the very list it was given when it finds nothing to do, and leave its input
 * untouched otherwise.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, ChatMessageData } from '@tovrel/shared/chat/chatMessages.ts';
import { USER_INPUT_TAG } from '../../messageTags.ts';
import { sanitizeCompressionAfterRollback } from './rollbackRepair.ts';
import { sanitizeStoredMessagesForChatRuntime } from './storedMessages.ts';
import { removeUnmatchedToolCallsFromHistory } from './toolCallHistory.ts';

const message = (type: string, data: Partial<ChatMessageData> = {}): ChatMessage => ({
  type,
  data: { content: '', ...data },
});

test('records that no run could work with are dropped', () => {
  // An unknown type passes, because only the shape is checked, and only a tool result needs the id
  // of its call.
  const valid = [message('human'), message('future_kind'), message('tool', { tool_call_id: 'a' })];
  const broken = [null, {}, { type: 'ai' }, { type: 'ai', data: { content: null } }, message('tool')];
  const { messages, removedCount } = sanitizeStoredMessagesForChatRuntime([
    ...broken,
    ...valid,
  ] as ChatMessage[]);
  assert.deepEqual(messages, valid);
  assert.equal(removedCount, broken.length);
  assert.equal(sanitizeStoredMessagesForChatRuntime(valid).messages, valid);
  assert.deepEqual(sanitizeStoredMessagesForChatRuntime(undefined), { messages: [], removedCount: 0 });
});

test('a tool call without a result goes, also from the copy in the form of the provider', () => {
  const call = (id: string) => ({ id, name: 'wait', args: {} });
  const history = [
    message('ai', {
      tool_calls: [call('a'), call('b'), call('  ')],
      additional_kwargs: { tool_calls: [call('a'), call('b')], keep: 1 },
    }),
    message('tool', { tool_call_id: ' a ' }),
    message('tool', { tool_call_id: 'gone' }),
    message('tool', { tool_call_id: '  ' }),
  ];
  // A deep copy taken beforehand shows afterwards that the repair did not write into its input.
  const before = structuredClone(history);
  const { messages, removedToolCallCount } = removeUnmatchedToolCallsFromHistory(history);
  // The calls b and the blank id count; the provider's copy of b is removed too but not counted
  // again.
  assert.equal(removedToolCallCount, 2);
  assert.deepEqual(messages, [
    message('ai', { tool_calls: [call('a')], additional_kwargs: { tool_calls: [call('a')], keep: 1 } }),
    ...history.slice(1),
  ]);
  assert.deepEqual(history, before);
  assert.equal(removeUnmatchedToolCallsFromHistory(messages).messages, messages);
  // The next turn uses the same id again and was cut off.
  const cutOff = removeUnmatchedToolCallsFromHistory([
    ...messages,
    message('ai', { tool_calls: [call('a')] }),
  ]);
  // The walk from the end meets the new call before any result, so it is emptied, while the
  // earlier call with the same id keeps its result.
  assert.deepEqual(cutOff.messages, [...messages, message('ai', { tool_calls: [] })]);
});

test('a cut history gets back what its end no longer needs hidden', () => {
  const round = () => message('human', { content: `${USER_INPUT_TAG}go` });
  // Carries the user input tag on purpose: the compaction flag must keep it from counting as a
  // round.
  const summary = () =>
    message('human', { content: `${USER_INPUT_TAG}quoted`, additional_kwargs: { last_compaction: true } });
  const pruned = () => message('tool', { tool_call_id: 'a', additional_kwargs: { _korvashPrune: true } });

  const [a, b, c, d] = [round(), summary(), round(), round()];
  const held = [a, b, c, d];
  // Rounds d and c reach the default of two before the walk gets to b, so b holds.
  assert.equal(sanitizeCompressionAfterRollback(held).messages, held);
  const newest = summary();
  // Only one round follows the newest summary, so it goes; d is the second round and ends the walk
  // before b.
  assert.deepEqual(sanitizeCompressionAfterRollback([...held, newest, round()]).messages, [...held, round()]);
  // Just d follows both summaries, so both are removed.
  assert.deepEqual(sanitizeCompressionAfterRollback([a, b, newest, d]).messages, [a, d]);

  // One more than the default window of ten, so the oldest result lies outside it and stays
  // pruned.
  const tools = Array.from({ length: 11 }, pruned);
  const { messages } = sanitizeCompressionAfterRollback([...tools, round()]);
  assert.deepEqual(
    messages.map(({ data }) => data.additional_kwargs?._korvashPrune),
    [true, ...Array<undefined>(11)],
  );
  assert.equal(messages[0], tools[0]);
});
