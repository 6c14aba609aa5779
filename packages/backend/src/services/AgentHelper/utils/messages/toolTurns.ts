import type { ChatMessage, ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';

interface ToolTurn {
  message: ChatMessage;
  calls: ChatToolCall[];
  results: Map<string, ChatMessage>;
}

/**
 * Orders a conversation as providers demand it: each turn with tool calls is followed at once by one result for
 * every call. Calls without a result are left out, as are results without a call, which appear where a view begins
 * in the middle of a turn or a run was stopped in one. An answer that neither says nor calls anything goes too: some
 * providers refuse it, and with it every later request of the conversation.
 */
export function completeToolTurns(messages: readonly ChatMessage[]): ChatMessage[] {
  const entries: (ChatMessage | ToolTurn)[] = [];
  // Some servers number the calls of every turn anew, so an id belongs to the last turn that used it.
  const turnOfCall = new Map<string, ToolTurn>();
  for (const message of messages) {
    const { tool_call_id: answeredId = '', tool_calls: calls = [] } = message.data;
    if (message.type === 'tool') {
      const results = turnOfCall.get(answeredId)?.results;
      if (results && !results.has(answeredId)) results.set(answeredId, message);
    } else if (message.type === 'ai' && calls.length > 0) {
      const turn: ToolTurn = { message, calls, results: new Map() };
      for (const { id } of calls) if (id) turnOfCall.set(id, turn);
      entries.push(turn);
    } else if (!isSilentAnswer(message)) {
      entries.push(message);
    }
  }
  return entries.flatMap((entry) => ('results' in entry ? completeTurn(entry) : entry));
}

function completeTurn({ message, calls, results }: ToolTurn): ChatMessage[] {
  const answered = calls.filter(({ id }) => id && results.has(id));
  if (answered.length === calls.length) return [message, ...results.values()];
  if (answered.length === 0 && isSilentAnswer(message)) return [];
  return [{ ...message, data: { ...message.data, tool_calls: answered } }, ...results.values()];
}

function isSilentAnswer({ type, data }: ChatMessage): boolean {
  const { content } = data;
  return type === 'ai' && (typeof content === 'string' ? content.trim() === '' : content.length === 0);
}
