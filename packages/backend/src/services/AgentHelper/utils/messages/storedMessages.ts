/*
 * Prepares stored messages for use: one function filters out records whose shape a run could not
 * handle, the other removes the raw provider answers. Neither writes into the messages it gets; a
 * message that has to change is replaced by a patched copy.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { mapChanged } from '../../../../util/mapChanged.ts';
import { TokenManager } from '../../TokenManager.ts';

/** Drops the records that a run could not work with; the very list comes back when there are none. */
export function sanitizeStoredMessagesForChatRuntime(storedMessages: readonly ChatMessage[] | undefined): {
  messages: readonly ChatMessage[];
  removedCount: number;
} {
  // A history that was never stored counts as an empty one.
  if (!Array.isArray(storedMessages)) return { messages: [], removedCount: 0 };
  const messages = storedMessages.filter(isChatMessage);
  const removedCount = storedMessages.length - messages.length;
  return { messages: removedCount === 0 ? storedMessages : messages, removedCount };
}

function isChatMessage(record: unknown): record is ChatMessage {
  if (!isPlainObject(record) || typeof record.type !== 'string' || !isPlainObject(record.data)) return false;
  // The content may be text or a list of parts, whose elements are not checked here. A tool result
  // must also name its call by a string, though an empty one passes.
  const { content, tool_call_id: answeredId } = record.data;
  if (typeof content !== 'string' && !Array.isArray(content)) return false;
  return record.type !== 'tool' || typeof answeredId === 'string';
}

/** Leaves out what providers sent for each answer, which only debugging keeps. */
export function stripRawResponseFromStoredMessages(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  return mapChanged(messages, (message) => {
    // Returning the same message lets the list stay the same when no message carries a raw answer.
    if (message.data.additional_kwargs?.[RAW_RESPONSE_KEY] === undefined) return message;
    const { [RAW_RESPONSE_KEY]: _, ...additionalKwargs } = message.data.additional_kwargs;
    return TokenManager.cloneMessageWithPatch(message, { additionalKwargs });
  });
}
