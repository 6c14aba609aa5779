import { randomUUID } from 'node:crypto';
import {
  type ChatMessage,
  type ChatToolCall,
  getMessageId,
  MESSAGE_ID_KEY,
} from '@tovrel/shared/chat/chatMessages.ts';

const INTERRUPTED_RESULTS = {
  exit: 'The application ended before this call did, so its result is lost. It may have taken effect: check that before you repeat it.',
  stop: 'The run was stopped before this call ended, so its result is lost. It may have taken effect, and a command may still be running: check that before you repeat it.',
};

/** The answer to a tool call, under the id that the call's events carry. */
export function createToolMessage(toolCall: ChatToolCall, messageId: string, result: string): ChatMessage {
  // A tool that was given nothing only says what it misses, and the model would make the same call again.
  const reason = toolCall.error && !result.includes(toolCall.error) ? `${toolCall.error}\n` : '';
  return {
    type: 'tool',
    data: {
      content: reason + result,
      tool_call_id: toolCall.id ?? '',
      name: toolCall.name,
      additional_kwargs: { [MESSAGE_ID_KEY]: messageId },
    },
  };
}

/** A message that the runtime itself puts before the model. */
export function createHumanMessage(
  content: ChatMessage['data']['content'],
  marks: Record<string, unknown>,
): ChatMessage {
  return {
    type: 'human',
    data: { content, additional_kwargs: { [MESSAGE_ID_KEY]: randomUUID(), ...marks } },
  };
}

/** The message with an id by which events, saves and branches find it again. */
export function withMessageId(message: ChatMessage, id?: string): ChatMessage {
  if (getMessageId(message)) return message;
  const marks = { ...message.data.additional_kwargs, [MESSAGE_ID_KEY]: id ?? randomUUID() };
  return { ...message, data: { ...message.data, additional_kwargs: marks } };
}

/**
 * Leaves an answer of the model with exactly the calls that get a result. Changes the message in its place: it was made
 * by this run, and whoever keeps an earlier state of it must have copied it.
 */
export function cleanupModelToolCallMetadata(
  { data }: ChatMessage,
  keepToolCalls: readonly ChatToolCall[],
): void {
  if (data.tool_calls || keepToolCalls.length > 0) data.tool_calls = [...keepToolCalls];
  if (data.invalid_tool_calls) data.invalid_tool_calls = [];
  if (data.tool_call_chunks) data.tool_call_chunks = [];
  if (data.additional_kwargs?.tool_calls) {
    const { tool_calls: _, ...marks } = data.additional_kwargs;
    data.additional_kwargs = marks;
  }
}

/** After a batch that ended early: the model's answer keeps the calls that have a result, and the one just executed. */
export function trimInterruptedToolCallHistory(
  messages: readonly ChatMessage[],
  executedToolCall: ChatToolCall,
): void {
  const turn = findLatestToolTurn(messages);
  if (!turn) return;
  const isKept = (call: ChatToolCall) => call.id === executedToolCall.id || !turn.openCalls.includes(call);
  cleanupModelToolCallMetadata(turn.answer, turn.answer.data.tool_calls!.filter(isKept));
}

/**
 * The history as the next run should find it when the process or the run ends now: every call that is still at work has a result,
 * which warns of doing the same again.
 */
export function withInterruptedToolCalls(
  messages: readonly ChatMessage[],
  cause: keyof typeof INTERRUPTED_RESULTS = 'exit',
): readonly ChatMessage[] {
  const { openCalls = [] } = findLatestToolTurn(messages) ?? {};
  if (openCalls.length === 0) return messages;
  return [
    ...messages,
    ...openCalls.map((call) => createToolMessage(call, randomUUID(), INTERRUPTED_RESULTS[cause])),
  ];
}

/** Whether the call at work is a tool graph, whose nodes show like calls of their own. */
export function isRunningGraph(messages: readonly ChatMessage[]): boolean {
  return findLatestToolTurn(messages)?.openCalls[0]?.name === 'run_graph';
}

function findLatestToolTurn(
  messages: readonly ChatMessage[],
): { answer: ChatMessage; openCalls: ChatToolCall[] } | undefined {
  const index = messages.findLastIndex(({ type, data }) => type === 'ai' && data.tool_calls?.length);
  const answer = messages[index];
  if (!answer) return undefined;
  const answeredIds = new Set(messages.slice(index + 1).map(({ data }) => data.tool_call_id));
  return { answer, openCalls: answer.data.tool_calls!.filter(({ id = '' }) => !answeredIds.has(id)) };
}
