import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import type { ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isEphemeral } from '../../AgentHelper/utils/messages/ephemeralMessages.ts';
import {
  sanitizeStoredMessagesForChatRuntime,
  stripRawResponseFromStoredMessages,
} from '../../AgentHelper/utils/messages/storedMessages.ts';
import { removeUnmatchedToolCallsFromHistory } from '../../AgentHelper/utils/messages/toolCallHistory.ts';
import { type PlaybookLookup, redactToolCalls } from '../../redaction/redactToolCalls.ts';
import { withMessageId } from '../toolCalls/toolMessages.ts';

const log = logger('AgentService_v2');

/**
 * Gives the session a run's messages in the form in which they are stored: complete tool turns, no credentials, and what
 * the provider sent only when debugging. A message that needs no change stays the same object.
 */
export function updateSessionFromMessages(
  session: ChatSession,
  messages: readonly ChatMessage[],
  lastProfileMaxTokens: number | undefined,
  { keepRawResponses = false, playbooks }: { keepRawResponses?: boolean; playbooks?: PlaybookLookup } = {},
): void {
  const lasting = messages.some(isEphemeral) ? messages.filter((message) => !isEphemeral(message)) : messages;
  const repaired = removeUnmatchedToolCallsFromHistory(lasting);
  if (repaired.removedToolCallCount > 0) {
    log.warn(`Removed ${repaired.removedToolCallCount} orphan tool_calls before history persistence.`);
  }
  const valid = sanitizeStoredMessagesForChatRuntime(repaired.messages);
  if (valid.removedCount > 0) {
    log.warn(`Dropped ${valid.removedCount} invalid stored message(s) before history persistence.`);
  }
  const stored = keepRawResponses ? valid.messages : stripRawResponseFromStoredMessages(valid.messages);
  session.messages = new Map(
    stored.map((message) => {
      const identified = withMessageId(message);
      return [getMessageId(identified)!, redactToolCalls(identified, playbooks)];
    }),
  );
  if (lastProfileMaxTokens !== undefined) session.lastProfileMaxTokens = lastProfileMaxTokens;
}
