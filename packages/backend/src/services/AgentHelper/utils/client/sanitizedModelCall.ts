/*
 * Runs a model call with retries on messages that were cleaned beforehand. The stored messages
 * lose their raw responses, then pass the sanitizer, and the result goes to the operation on each
 * attempt that the given invokeWithRetry makes.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { type ModelInputOptions, sanitizeModelInputMessages } from '../messages/requestHistory.ts';
import { stripRawResponseFromStoredMessages } from '../messages/storedMessages.ts';
import type { invokeWithRetry, PauseAnnouncer } from './modelRetry.ts';

export interface SanitizedModelCall<T> extends ModelInputOptions {
  helpers: { invokeWithRetry: typeof invokeWithRetry };
  messages: readonly ChatMessage[];
  signal?: AbortSignal;
  /** Calls the model with what it may see of the messages. */
  operation: (messages: readonly ChatMessage[]) => Promise<T>;
  /** Called before each attempt but the first, with 1 for the first retry. */
  onRetry?: (attempt: number) => void;
  announcer?: PauseAnnouncer;
  maxRetries?: number;
  delaysMs?: readonly number[];
}

export function invokeWithRetryAndSanitizedInput<T>(call: SanitizedModelCall<T>): Promise<T> {
  const { helpers, messages, modelSupportsImage, signal, operation, onRetry, maxRetries, delaysMs } = call;
  // Done once, outside the attempt, so a retry sends the same input again.
  const input = sanitizeModelInputMessages(stripRawResponseFromStoredMessages(messages), {
    modelSupportsImage,
  });
  const attempt = (index: number) => {
    // Index 0 is the first call. While a model loads, invokeWithRetry repeats the same index.
    if (index > 0) onRetry?.(index);
    return operation(input);
  };
  return helpers.invokeWithRetry(attempt, maxRetries, delaysMs, signal, call.announcer);
}
