import { isPlainObject } from '@tovrel/shared/plainObject.ts';

/** The key in `additional_kwargs` under which an answer, or a piece of one, carries what the provider sent. */
export const RAW_RESPONSE_KEY = '__raw_response';

/** What the provider sent for one frame, or for a whole answer that was not streamed. */
export type RawChunk = unknown;

export interface RawChoice {
  delta?: unknown;
  message?: unknown;
  tool_calls?: unknown;
  finish_reason?: unknown;
  finishReason?: unknown;
}

export function choicesOf(rawChunk: RawChunk): RawChoice[] {
  if (!isPlainObject(rawChunk) || !Array.isArray(rawChunk.choices)) return [];
  return rawChunk.choices.filter(isPlainObject);
}
