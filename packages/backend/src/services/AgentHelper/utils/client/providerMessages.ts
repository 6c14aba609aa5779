import type { ChatContent, ChatMessage, ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import type { ChatCompletionMessageParam } from 'openai/resources/chat/completions';
import { toToolName } from '../functionTool.ts';
import { completeToolTurns } from '../messages/toolTurns.ts';
import { type ProviderTurn, providerTurnOf } from './providerTurn.ts';

const ROLES: Record<string, string> = { human: 'user', ai: 'assistant', system: 'system', tool: 'tool' };

/** Writes a conversation in the form of the chat-completions request; the runtime's own fields stay at home. */
export function toProviderMessages(
  messages: readonly ChatMessage[],
  model: string,
): ChatCompletionMessageParam[] {
  let hasBegun = false;
  return completeToolTurns(messages).map((message) => {
    hasBegun ||= message.type !== 'system';
    // Strict chat templates take a system message only at the beginning.
    const type = hasBegun && message.type === 'system' ? 'human' : message.type;
    return toProviderMessage({ ...message, type }, providerTurnOf(message, model));
  });
}

function toProviderMessage(
  { type, data }: ChatMessage,
  turn: ProviderTurn | undefined,
): ChatCompletionMessageParam {
  const toolCalls = type === 'ai' ? (data.tool_calls ?? []) : [];
  const message = {
    // Messages of other kinds name their role themselves.
    role: ROLES[type] ?? (typeof data.role === 'string' && data.role ? data.role : 'user'),
    content: toolCalls.length > 0 && data.content === '' ? null : toProviderContent(data.content),
    ...(data.name && { name: type === 'tool' ? toToolName(data.name) : data.name }),
    ...(type === 'tool' && { tool_call_id: data.tool_call_id ?? '' }),
    ...(toolCalls.length > 0 && {
      tool_calls: toProviderToolCalls(toolCalls, turn),
      reasoning_content: turn?.reasoning_content,
    }),
  };
  return message as ChatCompletionMessageParam;
}

/** A text that was cut to a length may hold half a character, for which strict providers refuse the whole request. */
function toProviderContent(content: ChatContent): ChatContent {
  if (typeof content === 'string') return content.toWellFormed();
  return content.map((part) => {
    // Stored lists may hold bare texts, which no provider takes.
    if (typeof part === 'string') return { type: 'text', text: String(part).toWellFormed() };
    return typeof part?.text === 'string' ? { ...part, text: part.text.toWellFormed() } : part;
  });
}

function toProviderToolCalls(calls: readonly ChatToolCall[], turn: ProviderTurn | undefined): object[] {
  const extras = new Map(turn?.callExtras);
  const [firstExtra] = extras.values();
  return calls.map(({ id = '', name, args }, index) => ({
    id,
    type: 'function',
    function: { name: toToolName(name), arguments: JSON.stringify(args) },
    // A turn's signature must stand at its first call, also when the call that brought it was not run.
    extra_content: extras.get(id) ?? (index === 0 ? firstExtra : undefined),
  }));
}
