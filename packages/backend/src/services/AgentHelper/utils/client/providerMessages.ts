import type { ChatContent, ChatMessage, ChatToolCall } from '@tovrel/shared/chatMessages.ts';
import type { ChatCompletionMessageParam } from 'openai/resources/chat/completions';
import { completeToolTurns } from '../messages/toolTurns.ts';

const ROLES: Record<string, string> = { human: 'user', ai: 'assistant', system: 'system', tool: 'tool' };

/** Writes a conversation in the form of the chat-completions request; the runtime's own fields stay at home. */
export function toProviderMessages(messages: readonly ChatMessage[]): ChatCompletionMessageParam[] {
  return completeToolTurns(messages).map(toProviderMessage);
}

function toProviderMessage({ type, data }: ChatMessage): ChatCompletionMessageParam {
  const toolCalls = type === 'ai' ? (data.tool_calls ?? []) : [];
  const message = {
    // Messages of other kinds name their role themselves.
    role: ROLES[type] ?? (typeof data.role === 'string' && data.role ? data.role : 'user'),
    content: toolCalls.length > 0 && data.content === '' ? null : toProviderContent(data.content),
    ...(data.name && { name: data.name }),
    ...(type === 'tool' && { tool_call_id: data.tool_call_id ?? '' }),
    ...(toolCalls.length > 0 && { tool_calls: toolCalls.map(toProviderToolCall) }),
  };
  return message as ChatCompletionMessageParam;
}

/** Stored lists may hold bare texts, which no provider takes. */
function toProviderContent(content: ChatContent): ChatContent {
  if (typeof content === 'string') return content;
  return content.map((part: unknown) =>
    typeof part === 'string' ? { type: 'text', text: part } : (part as Exclude<ChatContent, string>[number]),
  );
}

function toProviderToolCall({ id, name, args }: ChatToolCall): object {
  return { id: id ?? '', type: 'function', function: { name, arguments: JSON.stringify(args) } };
}
