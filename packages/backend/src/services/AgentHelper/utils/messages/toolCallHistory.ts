import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { mapChanged } from '../../../../util/mapChanged.ts';

/**
 * Removes tool calls that no result answers, which providers refuse in every later request. The messages stay, and so
 * do results whose call is gone.
 */
export function removeUnmatchedToolCallsFromHistory(messages: readonly ChatMessage[]): {
  messages: readonly ChatMessage[];
  removedToolCallCount: number;
} {
  const answeredIds = collectToolResponseIds(messages);
  let removedToolCallCount = 0;
  const repaired = mapChanged(messages, (message) => {
    const { tool_calls: toolCalls, additional_kwargs: additionalKwargs } = message.data;
    if (message.type !== 'ai' || !toolCalls?.length) return message;
    const { kept, removed } = keepMatchedToolCalls(toolCalls, answeredIds);
    if (removed === 0) return message;
    removedToolCallCount += removed;
    const data = { ...message.data, tool_calls: kept };
    if (Array.isArray(additionalKwargs?.tool_calls)) {
      const providerCalls = keepMatchedToolCalls(additionalKwargs.tool_calls, answeredIds).kept;
      data.additional_kwargs = { ...additionalKwargs, tool_calls: providerCalls };
    }
    return { ...message, data };
  });
  return { messages: repaired, removedToolCallCount };
}

function collectToolResponseIds(messages: readonly ChatMessage[]): Set<string> {
  const ids = messages.map(({ type, data }) => (type === 'tool' ? trimmedText(data.tool_call_id) : ''));
  return new Set(ids.filter((id) => id !== ''));
}

function keepMatchedToolCalls<Call>(
  toolCalls: readonly Call[],
  answeredIds: ReadonlySet<string>,
): { kept: Call[]; removed: number } {
  const kept = toolCalls.filter((call) => isPlainObject(call) && answeredIds.has(trimmedText(call.id)));
  return { kept, removed: toolCalls.length - kept.length };
}
