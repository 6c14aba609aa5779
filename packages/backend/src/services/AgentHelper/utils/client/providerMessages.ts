import type { ChatContent, ChatMessage, ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import { toToolName } from '../functionTool.ts';
import { completeToolTurns } from '../messages/toolTurns.ts';
import { OUTPUT_ITEMS, type RequestMessage, type RequestToolCall } from './ModelRequest.ts';
import { type ProviderTurn, providerTurnOf } from './providerTurn.ts';

const ROLES: Record<string, string> = { human: 'user', ai: 'assistant', system: 'system', tool: 'tool' };

/** What the assistant says between a result and a user's message, where many chat templates want an answer. */
const BETWEEN_RESULT_AND_USER = 'Noted.';

/** Writes a conversation in the form of the chat-completions request; the runtime's own fields stay at home. */
export function toProviderMessages(messages: readonly ChatMessage[], origin: string): RequestMessage[] {
  const written: RequestMessage[] = [];
  for (const message of completeToolTurns(messages)) {
    const next = toProviderMessage(message, providerTurnOf(message, origin));
    const last = written.at(-1);
    // Strict chat templates take a system message only at the beginning.
    if (next.role === 'system' && last && last.role !== 'system') next.role = 'user';
    if (next.role === 'user' && last?.role === 'user') {
      last.content = joinContents(last.content as ChatContent, next.content as ChatContent);
      continue;
    }
    if (next.role === 'user' && last?.role === 'tool') {
      written.push({ role: 'assistant', content: BETWEEN_RESULT_AND_USER });
    }
    written.push(next);
  }
  return written;
}

function joinContents(first: ChatContent, second: ChatContent): ChatContent {
  if (typeof first === 'string' && typeof second === 'string') return `${first}\n\n${second}`;
  return [first, second].flatMap((content) =>
    typeof content === 'string' ? { type: 'text' as const, text: content } : content,
  );
}

function toProviderMessage({ type, data }: ChatMessage, turn: ProviderTurn | undefined): RequestMessage {
  const toolCalls = type === 'ai' ? (data.tool_calls ?? []) : [];
  return {
    // Messages of other kinds name their role themselves.
    role: ROLES[type] ?? (typeof data.role === 'string' && data.role ? data.role : 'user'),
    content: toolCalls.length > 0 && data.content === '' ? null : toProviderContent(data.content),
    ...(data.name && { name: type === 'tool' ? toToolName(data.name) : data.name }),
    ...(type === 'tool' && { tool_call_id: data.tool_call_id ?? '' }),
    ...(toolCalls.length > 0 && { tool_calls: toProviderToolCalls(toolCalls, turn) }),
    ...turn?.thoughts,
    ...(turn?.items && { [OUTPUT_ITEMS]: turn.items }),
  };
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

function toProviderToolCalls(
  calls: readonly ChatToolCall[],
  turn: ProviderTurn | undefined,
): RequestToolCall[] {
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
