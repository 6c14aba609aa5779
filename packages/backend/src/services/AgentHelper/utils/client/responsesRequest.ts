import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { extractText } from '../messages/messageText.ts';
import { type ModelRequest, OUTPUT_ITEMS, type RequestMessage } from './ModelRequest.ts';

/** A request by OpenAI's Responses interface. */
export interface ResponsesRequest {
  model: string;
  input: PlainObject[];
  [field: string]: unknown;
}

/** The same request by the Responses interface, which keeps nothing of it: thoughts travel with the conversation. */
export function toResponsesRequest(request: ModelRequest): ResponsesRequest {
  const { messages, tools, tool_choice, response_format, reasoning_effort, verbosity, ...others } = request;
  const { max_tokens, max_completion_tokens = max_tokens, stream_options, temperature, ...fields } = others;
  const { json_schema, ...format } = asRecord(response_format);
  const text = {
    ...asRecord(fields.text),
    ...(response_format !== undefined && { format: { ...format, ...asRecord(json_schema) } }),
    ...(verbosity !== undefined && { verbosity }),
  };
  return {
    ...fields,
    store: false,
    include: ['reasoning.encrypted_content'],
    input: messages.flatMap(toItems),
    ...(Array.isArray(tools) && { tools: tools.map(flatten) }),
    ...(tool_choice !== undefined && { tool_choice: flatten(tool_choice) }),
    ...(Object.keys(text).length > 0 && { text }),
    ...(reasoning_effort !== undefined && {
      reasoning: { ...asRecord(fields.reasoning), effort: reasoning_effort },
    }),
    ...(max_completion_tokens !== undefined && { max_output_tokens: max_completion_tokens }),
  };
}

/** A tool, or the choice of one, whose members stand beside its type here. */
function flatten(tool: unknown): unknown {
  if (!isPlainObject(tool) || !isPlainObject(tool.function)) return tool;
  const { function: members, ...rest } = tool;
  // Unless it is told otherwise, this interface demands every argument.
  return { ...rest, ...members, ...('parameters' in members && { strict: false }) };
}

function toItems(message: RequestMessage): PlainObject[] {
  const { role, content, tool_call_id: call_id, tool_calls: calls = [] } = message;
  if (role === 'tool') return [{ type: 'function_call_output', call_id, output: toParts(content) }];
  const callItems = new Map(
    calls.map(({ id, function: { name, arguments: args } }) => [
      id,
      { type: 'function_call', call_id: id, name, arguments: args },
    ]),
  );
  const items = (message[OUTPUT_ITEMS] ?? []).filter(isPlainObject);
  const called = items.filter(({ type }) => type === 'function_call');
  // A thought wants behind it what followed it. Where a call has not been run, only words and calls go back.
  if (items.length > 0 && called.length === calls.length) {
    return items.map((item) => ({ ...item, ...callItems.get(String(item.call_id)) }));
  }
  const said = role === 'assistant' ? extractText(content ?? '') : toParts(content);
  return [...(said === '' ? [] : [{ role, content: said }]), ...callItems.values()];
}

function toParts(content: unknown): unknown {
  if (!Array.isArray(content)) return content;
  return content.map((part) => {
    if (part.type === 'text') return { type: 'input_text', text: part.text };
    if (part.type !== 'image_url') return part;
    return { type: 'input_image', image_url: part.image_url.url, detail: part.image_url.detail ?? 'auto' };
  });
}
