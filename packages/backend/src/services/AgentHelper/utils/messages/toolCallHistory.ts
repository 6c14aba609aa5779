import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * Removes tool calls that no result answers, which providers refuse in every later request. The messages stay, and so
 * do results whose call is gone.
 */
export function removeUnmatchedToolCallsFromHistory(messages: readonly ChatMessage[]): {
  messages: readonly ChatMessage[];
  removedToolCallCount: number;
} {
  const answeredIds = new Set<string>();
  let removedToolCallCount = 0;
  const repair = (message: ChatMessage) => {
    const { tool_calls: toolCalls, additional_kwargs: additionalKwargs } = message.data;
    if (message.type === 'tool') answeredIds.add(trimmedText(message.data.tool_call_id));
    if (message.type !== 'ai' || !toolCalls?.length) return message;
    const { kept, removed } = keepMatchedToolCalls(toolCalls, answeredIds);
    removedToolCallCount += removed;
    const data = { ...message.data, tool_calls: kept };
    if (Array.isArray(additionalKwargs?.tool_calls)) {
      const providerCalls = keepMatchedToolCalls(additionalKwargs.tool_calls, answeredIds).kept;
      data.additional_kwargs = { ...additionalKwargs, tool_calls: providerCalls };
    }
    for (const { id } of kept) answeredIds.delete(trimmedText(id));
    return removed === 0 ? message : { ...message, data };
  };
  // From the end on: some servers number the calls of every turn anew, and a result answers the last call before it.
  const repaired = messages.toReversed().map(repair).toReversed();
  return { messages: removedToolCallCount === 0 ? messages : repaired, removedToolCallCount };
}

function keepMatchedToolCalls<Call>(
  toolCalls: readonly Call[],
  answeredIds: ReadonlySet<string>,
): { kept: Call[]; removed: number } {
  const isAnswered = (id: string) => id !== '' && answeredIds.has(id);
  const kept = toolCalls.filter((call) => isPlainObject(call) && isAnswered(trimmedText(call.id)));
  return { kept, removed: toolCalls.length - kept.length };
}
