import { type ChatMessage, getMessageId, MESSAGE_ID_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import type { QueuedInsertion } from '../GatewayHooks.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';
import type { AgentRun } from './AgentRun.ts';

// Notices for a run wait at the gateway until its history holds them: a step that fails after it took some in
// changes nothing, and they are offered again.

/** The notices that wait for the run, as messages for the model. */
export function consumeQueuedInsertionMessages(run: AgentRun): ChatMessage[] {
  return peek(run).map(({ id, kind, content, createdAt }) =>
    createHumanMessage(content, {
      ...(id && { [MESSAGE_ID_KEY]: id }),
      input_kind: 'queued_insertion',
      queued_insertion_kind: kind,
      queued_insertion_created_at: createdAt,
      _korvashQueuedInsertion: true,
    }),
  );
}

/** Takes the notices that the history holds out of the gateway's queue. */
export function ackQueuedInsertionMessagesInState(run: AgentRun, messages: readonly ChatMessage[]): void {
  const queuedIds = new Set(peek(run).map(({ id }) => id));
  if (queuedIds.size === 0) return;
  const takenIds = messages
    .filter(({ data }) => data.additional_kwargs?._korvashQueuedInsertion === true)
    .map(getMessageId)
    .filter((id) => id !== undefined && queuedIds.has(id));
  if (takenIds.length === 0) return;
  run.runtime.hooks.queuedInsertionAcknowledger?.(run.sessionId, run.agentRunId!, takenIds as string[]);
}

/** Adds notices that came when the run was about to end; its last answer was none then and leaves the chat view. */
export function appendQueuedInsertionMessagesForContinue(
  run: AgentRun,
  messages: readonly ChatMessage[],
  lastAnswer: ChatMessage | undefined,
): { inserted: boolean; messages: readonly ChatMessage[] } {
  const insertions = consumeQueuedInsertionMessages(run);
  if (insertions.length === 0) return { inserted: false, messages };
  emitRemoveMessageIfPresent(run, lastAnswer);
  return { inserted: true, messages: [...messages, ...insertions] };
}

/** Takes an answer back in the chat view; the model's history keeps it. */
export function emitRemoveMessageIfPresent(run: AgentRun, message: ChatMessage | undefined): void {
  const messageId = message?.type === 'ai' ? getMessageId(message) : undefined;
  if (messageId) run.publish({ type: 'remove_message', messageId });
}

function peek({ runtime, sessionId, agentRunId }: AgentRun): QueuedInsertion[] {
  if (!agentRunId) return [];
  return runtime.hooks.queuedInsertionProvider?.(sessionId, agentRunId) ?? [];
}
