/*
 * Finds the token usage and the model name of a streamed answer, which providers put in different
 * places. Both searches go through the answer's own fields first and then through the raw chunks
 * from the last to the first.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { RawChunk } from '../messages/rawResponse.ts';

const TOTAL_FIELDS = ['total_tokens', 'totalTokens', 'total', 'token_count', 'tokenCount'];

/** The usage of an answer: the first record that states a total, the answer's own before those of its chunks. */
export function extractStreamedResponseUsage(
  { data }: ChatMessage,
  rawChunks: readonly RawChunk[],
): { usage: PlainObject; totalTokens: number } | null {
  const candidates = [
    data.usage_metadata,
    data.additional_kwargs?.usage,
    data.response_metadata?.usage,
    data.response_metadata?.tokenUsage,
    ...newestFirst(rawChunks).map((chunk) => chunk.usage),
  ];
  for (const usage of candidates) {
    if (!isPlainObject(usage)) continue;
    // The first field that is not null decides for its record: with total_tokens "12" and total 12
    // the record is skipped, as the text is found first. A total of 0 counts.
    const totalTokens = TOTAL_FIELDS.map((field) => usage[field]).find((total) => total != null);
    if (typeof totalTokens === 'number' && Number.isFinite(totalTokens)) return { usage, totalTokens };
  }
  return null;
}

export function getStreamedResponseModelName(
  { data }: ChatMessage,
  rawChunks: readonly RawChunk[],
): string | undefined {
  const { model_name, model } = data.response_metadata ?? {};
  return [model_name, model, ...newestFirst(rawChunks).map((chunk) => chunk.model)].find(
    (name) => typeof name === 'string' && name.trim() !== '',
  ) as string | undefined;
}

function newestFirst(rawChunks: readonly RawChunk[]): PlainObject[] {
  // The filter makes a new array, so reversing in place leaves the caller's chunks in order.
  return rawChunks.filter(isPlainObject).reverse();
}
