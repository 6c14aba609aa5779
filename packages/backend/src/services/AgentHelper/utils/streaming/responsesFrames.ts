/*
 * Translates the Responses interface into chat-completions frames, so that readAnswerFrames and
 * what follows it handle one format only. Streamed events are told apart by their type and become
 * one small frame each, while a whole answer is gathered into a single frame. Both ways share the
 * reading of items, finish reason and usage.
 */
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * What an event or a whole answer of OpenAI's Responses interface says, as a frame of the chat-completions interface;
 * any other frame as it is.
 */
export function toChatFrame(frame: PlainObject): PlainObject {
  const { type, delta, item, response } = frame;
  if (frame.object === 'response') return toWholeFrame(frame);
  switch (type) {
    case 'response.created':
      return asFrame({ role: 'assistant', content: '' }, asRecord(response));
    case 'response.output_text.delta':
      return asFrame({ content: delta });
    case 'response.refusal.delta':
      return asFrame({ refusal: delta });
    case 'response.reasoning_text.delta':
    case 'response.reasoning_summary_text.delta':
      return asFrame({ thinking: delta });
    case 'response.output_item.done':
      // A function call is taken from its finished item, with its arguments complete. The output
      // index keeps several calls of one answer apart.
      return asFrame(readItem(asRecord(item), Number(frame.output_index)));
    case 'response.completed':
    case 'response.incomplete':
      // The text has already gone out in deltas, so this frame only brings the finish reason and
      // usage. Without that reason readAnswerFrames would take the answer for a broken-off one.
      return asFrame({}, asRecord(response), readFinish(asRecord(response)));
    case 'response.failed':
      return { error: asRecord(response).error ?? 'The response has failed.' };
    case 'error':
      return { error: frame.error ?? frame };
    default:
      // Other events of this interface become an empty delta, which still has a choice but says
      // nothing. Frames without such a type are chat completions already.
      return typeof type === 'string' && type.startsWith('response.') ? asFrame({}) : frame;
  }
}

/**
 * Fields without a value are left out entirely, so a delta in mid-stream carries no finish reason.
 */
function asFrame(delta: PlainObject, response: PlainObject = {}, finish_reason?: string): PlainObject {
  const { id, model, usage } = response;
  return {
    ...(id !== undefined && { id, model }),
    choices: [{ index: 0, delta, ...(finish_reason && { finish_reason }) }],
    ...(isPlainObject(usage) && { usage: readUsage(usage) }),
  };
}

/** The item itself goes back with the conversation. */
function readItem(item: PlainObject, index: number): PlainObject {
  const { type, call_id: id, name, arguments: args } = item;
  const call = { index, id, type: 'function', function: { name, arguments: args } };
  return { output_items: [item], ...(type === 'function_call' && { tool_calls: [call] }) };
}

function toWholeFrame(response: PlainObject): PlainObject {
  if (response.error) return { error: response.error };
  const items = itemsOf(response);
  const parts = items.flatMap(({ type, content }) =>
    type === 'message' && Array.isArray(content) ? content : [],
  );
  // Calls are numbered by their place among all items: after one reasoning item the first call
  // gets 1. For a whole answer asOneFrame numbers them anew from 0.
  const delta = {
    role: 'assistant',
    content: parts.map((part) => part.text ?? part.refusal ?? '').join(''),
    output_items: items,
    tool_calls: items.flatMap((item, index) => readItem(item, index).tool_calls ?? []),
  };
  return asFrame(delta, response, readFinish(response));
}

function readFinish(response: PlainObject): string {
  const reason = asRecord(response.incomplete_details).reason;
  // An incomplete answer keeps its own reason even if it holds calls; "max_output_tokens" becomes
  // "length", others pass as they are.
  if (reason) return reason === 'max_output_tokens' ? 'length' : String(reason);
  return itemsOf(response).some(({ type }) => type === 'function_call') ? 'tool_calls' : 'stop';
}

function itemsOf({ output }: PlainObject): PlainObject[] {
  return Array.isArray(output) ? output.filter(isPlainObject) : [];
}

function readUsage({ input_tokens, output_tokens, total_tokens, ...details }: PlainObject): PlainObject {
  return {
    prompt_tokens: input_tokens,
    completion_tokens: output_tokens,
    total_tokens,
    prompt_tokens_details: details.input_tokens_details,
    completion_tokens_details: details.output_tokens_details,
  };
}
