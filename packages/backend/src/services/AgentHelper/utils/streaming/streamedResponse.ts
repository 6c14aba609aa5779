/*
 * Builds one answer from the chunks of a model's stream and tells whether that answer is empty.
 * For each chunk, captureRawResponseChunk first moves the provider's record into a list, then
 * appendStreamedModelResponseChunk merges the chunk into the answer so far or skips it. When the
 * stream has ended, the checks look at the merged answer and the raw list together, because a tool
 * call or finish reason may show in just one of them. The list and the answer belong to the
 * caller; nothing is remembered here between calls.
 */
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { extractText } from '../messages/messageText.ts';
import { choicesOf, type RawChunk } from '../messages/rawResponse.ts';
import type { ChatMessageChunk } from './ChatMessageChunk.ts';
import { hasToolCallFinishReason } from './finishReasons.ts';

export const SKIPPED_EMPTY_GENERIC_CHUNKS_KEY = '_korvashSkippedEmptyGenericChunks';
export const EMPTY_MALFORMED_TOOL_CALL_FINISH_KEY = '_korvashEmptyMalformedToolCallFinish';

/**
 * The first chunk is merged into this like any later one, which gives the answer the type 'ai'
 * whatever the chunk's own type was. It is shared by all answers, which works because mergeChunks
 * builds a new object and changes neither side.
 */
const EMPTY_ANSWER: ChatMessageChunk = { type: 'ai', data: { content: '' } };

/** Moves the provider's own record from a chunk to the list of its answer. */
export function captureRawResponseChunk(chunk: ChatMessage, rawChunks: RawChunk[]): RawChunk | undefined {
  const { [RAW_RESPONSE_KEY]: rawChunk, ...rest } = chunk.data.additional_kwargs ?? {};
  if (rawChunk === undefined) return undefined;
  // The list gets a copy while the caller gets the record itself, so later changes to the returned
  // one do not reach the list.
  rawChunks.push(copyJson(rawChunk));
  // With the record gone, a bare chunk has empty kwargs again; hasMetadata would otherwise find
  // something in it and the chunk would not be skipped.
  chunk.data.additional_kwargs = rest;
  return rawChunk;
}

export function buildDebugRawResponse(
  rawChunks: readonly RawChunk[],
): { stream_chunks: RawChunk[] } | undefined {
  return rawChunks.length === 0 ? undefined : { stream_chunks: rawChunks.map(copyJson) };
}

/**
 * Adds a chunk to the answer so far. Chunks without a role, text or tool call only matter for what they say about
 * an answer that has begun, or when they end one that never will.
 */
export function appendStreamedModelResponseChunk(
  response: ChatMessageChunk | undefined,
  chunk: ChatMessageChunk,
  rawChunk?: RawChunk,
): { response: ChatMessageChunk | undefined; skippedEmptyGenericChunk: boolean } {
  // A chunk of another type than 'generic' is merged even when it is empty, so it can begin an
  // answer that has no text yet.
  if (!isEmptyGenericChunk(chunk)) {
    return { response: mergeChunks(response ?? EMPTY_ANSWER, chunk), skippedEmptyGenericChunk: false };
  }
  if (response && hasMetadata(chunk)) {
    return { response: mergeChunks(response, chunk), skippedEmptyGenericChunk: false };
  }
  // No answer has begun, but an announced tool call must leave a trace, or
  // isEmptyMalformedToolCallFinish would have no response to judge. Other finish reasons do not
  // begin an answer here.
  if (!response && hasToolCallFinishReason(chunk, rawChunk === undefined ? [] : [rawChunk])) {
    return { response: createAssistantMetadataChunk(chunk, rawChunk), skippedEmptyGenericChunk: false };
  }
  return { response, skippedEmptyGenericChunk: true };
}

export function createAssistantMetadataChunk(chunk: ChatMessageChunk, rawChunk?: RawChunk): ChatMessageChunk {
  const { content, additional_kwargs, response_metadata, usage_metadata, id, name } = chunk.data;
  // What the raw record says comes first, so the chunk's own response_metadata wins where both
  // name a model or a finish reason.
  return {
    type: 'ai',
    data: {
      content: content || '',
      additional_kwargs: { ...additional_kwargs },
      response_metadata: { ...extractRawResponseMetadata(rawChunk), ...response_metadata },
      ...(usage_metadata && { usage_metadata }),
      ...(id !== undefined && { id }),
      ...(name !== undefined && { name }),
    },
  };
}

export function extractRawResponseMetadata(rawChunk: RawChunk): Record<string, unknown> {
  if (!isPlainObject(rawChunk)) return {};
  const { model, usage } = rawChunk;
  // The first choice with a reason decides: of null, '' and 'stop' it is 'stop'. The second
  // spelling is tried only where the first is null or undefined.
  const finishReason = choicesOf(rawChunk)
    .map((choice) => choice.finish_reason ?? choice.finishReason)
    .find(Boolean);
  return {
    ...(isNonBlank(model) && { model_name: model }),
    ...(finishReason ? { finish_reason: finishReason } : {}),
    ...(isNonEmptyObject(usage) && { usage }),
  };
}

/**
 * Looks at the raw chunks too, so a call that the provider sent but that did not reach the merged
 * response still keeps the answer from counting as empty.
 */
export function hasAnyToolCallPayload(response: ChatMessage, rawChunks: readonly RawChunk[]): boolean {
  return (
    hasToolCallPayload(response) ||
    rawChunks.flatMap(choicesOf).some((choice) => [choice.delta, choice.message, choice].some(holdsToolCall))
  );
}

/** Some providers send fragments that neither name a tool nor bring arguments, and no call comes of them. */
function holdsToolCall(holder: unknown): boolean {
  const { tool_calls: fragments } = asRecord(holder);
  if (!Array.isArray(fragments)) return false;
  return fragments.some((fragment) => {
    // A blank name with blank arguments is no call, but the string '{}' or an empty object as
    // arguments is enough to make one.
    const { name, arguments: args } = asRecord(asRecord(fragment).function);
    return isNonBlank(name) || isNonBlank(args) || isPlainObject(args);
  });
}

/** The provider announced tool calls and then sent neither a call nor a text. */
export function isEmptyMalformedToolCallFinish(
  response: ChatMessage,
  rawChunks: readonly RawChunk[],
): boolean {
  return hasToolCallFinishReason(response, rawChunks) && isEmptyAnswer(response, rawChunks);
}

export function hasEmptyMalformedToolCallFinishFlag(message: ChatMessage): boolean {
  return message.data.additional_kwargs?.[EMPTY_MALFORMED_TOOL_CALL_FINISH_KEY] === true;
}

/** Whether an answer in a history, whose raw chunks are gone, announced tool calls and brought none. */
export function endedInEmptyToolCallFinish(message: ChatMessage | undefined): boolean {
  // Without raw chunks the message's own metadata and calls must decide, so a flag stored with the
  // message is asked first.
  if (message?.type !== 'ai') return false;
  return hasEmptyMalformedToolCallFinishFlag(message) || isEmptyMalformedToolCallFinish(message, []);
}

/** The answer says nothing and calls nothing. A missing answer is another failure, which the caller reports. */
export function isEmptyUnusableModelResponse(
  response: ChatMessage | undefined,
  rawChunks: readonly RawChunk[],
): boolean {
  if (!response) return false;
  // The finish reason separates this from isEmptyMalformedToolCallFinish: for the same answer and
  // chunks at most one of the two is true.
  return !hasToolCallFinishReason(response, rawChunks) && isEmptyAnswer(response, rawChunks);
}

function isEmptyAnswer(response: ChatMessage, rawChunks: readonly RawChunk[]): boolean {
  return !hasAnyToolCallPayload(response, rawChunks) && textOf(response).trim() === '';
}

function isEmptyGenericChunk(chunk: ChatMessageChunk): boolean {
  return chunk.type === 'generic' && textOf(chunk).trim() === '' && !hasToolCallPayload(chunk);
}

/**
 * Unparsable calls and mere fragments count as well, so an answer whose only call has broken
 * arguments is not taken for an empty one.
 */
function hasToolCallPayload({ data }: ChatMessage): boolean {
  return [
    data.tool_calls,
    data.tool_call_chunks,
    data.additional_kwargs?.tool_calls,
    data.invalid_tool_calls,
  ].some(isNonEmptyList);
}

function hasMetadata({ data }: ChatMessageChunk): boolean {
  return (
    [data.response_metadata, data.usage_metadata, data.additional_kwargs].some(isNonEmptyObject) ||
    isNonBlank(data.id) ||
    isNonBlank(data.name)
  );
}

/** Appends the text and lets newer metadata win. Fragments of calls stay behind: the last chunk brings the calls. */
function mergeChunks({ data: first }: ChatMessageChunk, { data: next }: ChatMessageChunk): ChatMessageChunk {
  const { tool_call_chunks, ...rest } = first;
  // Calls are added up without a check for duplicates: a call that two chunks bring whole would
  // appear twice.
  const toolCalls = [...(first.tool_calls ?? []), ...(next.tool_calls ?? [])];
  const invalidToolCalls = [...(first.invalid_tool_calls ?? []), ...(next.invalid_tool_calls ?? [])];
  // Usage is replaced and not summed, so the last report counts. Id and name go the other way: the
  // first non-empty one stays. An empty next content leaves the earlier content in its form, while
  // any other turns both sides into plain text.
  return {
    type: 'ai',
    data: {
      ...rest,
      content: next.content.length === 0 ? first.content : textOf({ data: first }) + textOf({ data: next }),
      additional_kwargs: { ...first.additional_kwargs, ...next.additional_kwargs },
      response_metadata: { ...first.response_metadata, ...next.response_metadata },
      ...(next.usage_metadata && { usage_metadata: next.usage_metadata }),
      ...(!first.id && next.id && { id: next.id }),
      ...(!first.name && next.name && { name: next.name }),
      ...(toolCalls.length > 0 && { tool_calls: toolCalls }),
      ...(invalidToolCalls.length > 0 && { invalid_tool_calls: invalidToolCalls }),
    },
  };
}

function textOf({ data }: Pick<ChatMessage, 'data'>): string {
  const { content } = data;
  return typeof content === 'string' || Array.isArray(content) ? extractText(content) : '';
}

function isNonEmptyList(value: unknown): boolean {
  return Array.isArray(value) && value.length > 0;
}

function isNonEmptyObject(value: unknown): boolean {
  return isPlainObject(value) && Object.keys(value).length > 0;
}

function isNonBlank(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function copyJson(value: unknown): unknown {
  // Undefined, a cycle or a BigInt makes the round trip throw; the value itself is then returned,
  // so the caller shares it instead of owning a copy.
  try {
    return JSON.parse(JSON.stringify(value));
  } catch {
    return value;
  }
}
