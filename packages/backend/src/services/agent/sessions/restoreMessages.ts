import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { sanitizeStoredMessagesForChatRuntime } from '../../AgentHelper/utils/messages/storedMessages.ts';
import { withMessageId } from '../toolCalls/toolMessages.ts';

const log = logger('AgentService_v2');

/** A stored message under the key by which it is stored. */
export type StoredEntry = readonly [key: string, message: ChatMessage];

/** The stored messages that a run can work with, in their order. */
export function restoreMessages(
  entries: readonly StoredEntry[],
  occasion: string,
  sessionId: string,
): readonly ChatMessage[] {
  const { messages, removedCount } = sanitizeStoredMessagesForChatRuntime(
    entries.map(([, message]) => message),
  );
  if (removedCount > 0) {
    log.warn(`Dropped ${removedCount} invalid stored message(s) ${occasion} (sessionId=${sessionId}).`);
  }
  const usable = new Set(messages);
  // Old conversations name some messages only by their key, and the chat view knows them by these names.
  return entries.flatMap(([key, message]) => (usable.has(message) ? withMessageId(message, key) : []));
}
