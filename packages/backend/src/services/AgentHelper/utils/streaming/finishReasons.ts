import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { choicesOf, type RawChunk } from '../messages/rawResponse.ts';

const KNOWN_FINISH_REASONS = ['stop', 'length', 'tool_calls', 'content_filter', 'function_call', 'error'];
const BREAK_OFF_REASONS = ['error', 'insufficient_system_resource'];
/** How often a provider was seen to write one reason in a row. */
const MAX_REPEATS = 5;

/** Undoes the repetition of a reason that a gateway sends with several frames and then joins. */
export function normalizeFinishReason(reason: unknown): string {
  if (typeof reason !== 'string') return '';
  const trimmed = reason.trim();
  const lowerCased = trimmed.toLowerCase();
  const repeated = KNOWN_FINISH_REASONS.find((known) => {
    const repeats = lowerCased.length / known.length;
    return repeats >= 2 && repeats <= MAX_REPEATS && lowerCased === known.repeat(repeats);
  });
  return repeated ?? trimmed;
}

export function getFinishReasons(response: ChatMessage, rawChunks: readonly RawChunk[]): string[] {
  const { response_metadata, generation_info } = response.data;
  const ofResponse = [response_metadata, generation_info].filter(isPlainObject);
  return [
    ...ofResponse.flatMap(({ finish_reason, finishReason }) => [finish_reason, finishReason]),
    ...rawChunks.flatMap(choicesOf).map((choice) => choice.finish_reason ?? choice.finishReason),
  ]
    .map(normalizeFinishReason)
    .filter((reason) => reason !== '');
}

export function describeStreamedResponseFinish(
  response: ChatMessage,
  rawChunks: readonly RawChunk[],
): string {
  return [...new Set(getFinishReasons(response, rawChunks))].join(', ') || 'unknown';
}

export function hasToolCallFinishReason(response: ChatMessage, rawChunks: readonly RawChunk[]): boolean {
  return getFinishReasons(response, rawChunks).some((reason) => reason.includes('tool_calls'));
}

/** Why the provider gave up in the middle of the answer, in its own words; nothing when it did not. */
export function describeBreakOff(response: ChatMessage, rawChunks: readonly RawChunk[]): string | undefined {
  const error = rawChunks.flatMap(choicesOf).find((choice) => choice.error)?.error;
  if (error) return String(asRecord(error).message ?? JSON.stringify(error));
  return getFinishReasons(response, rawChunks).find((reason) => BREAK_OFF_REASONS.includes(reason));
}
