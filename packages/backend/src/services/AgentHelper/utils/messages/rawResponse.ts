import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/** What the provider sent for one frame, or for a whole answer that was not streamed. */
export type RawChunk = unknown;

export interface RawChoice {
  delta?: unknown;
  message?: unknown;
  tool_calls?: unknown;
  finish_reason?: unknown;
  finishReason?: unknown;
  error?: unknown;
}

export function choicesOf(rawChunk: RawChunk): RawChoice[] {
  if (!isPlainObject(rawChunk) || !Array.isArray(rawChunk.choices)) return [];
  return rawChunk.choices.filter(isPlainObject);
}
