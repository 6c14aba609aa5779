/**
 * Describes the part of a chat-completions request that tests look into, and checks whether its
 * conversation is well formed. The check takes the names of the offered tools first, then walks
 * once through the messages while it keeps the set of call ids that still wait for a result. It
 * stops at the first fault and returns it as text, with the place of the message where there is
 * one.
 */
export interface RequestToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
  extra_content?: unknown;
}

export interface RequestMessage {
  role: string;
  content?: string | Record<string, unknown>[] | null;
  tool_calls?: RequestToolCall[];
  tool_call_id?: string;
  [field: string]: unknown;
}

/** The body of a chat-completions request, as far as tests look into it. */
export interface ModelRequestBody {
  model: string;
  messages: RequestMessage[];
  stream?: boolean;
  stream_options?: { include_usage?: boolean };
  tools?: {
    type: 'function';
    function: { name: string; description?: string; parameters?: Record<string, unknown> };
  }[];
  tool_choice?: string | { type: 'function'; function: { name: string } };
  response_format?: { type: string; json_schema?: { name: string; schema: Record<string, unknown> } };
  [field: string]: unknown;
}

const TOOL_NAME = /^[\w-]{1,64}$/;

/** Says why a strict provider refuses the request, or nothing when it is sound. */
export function findRequestFault({ messages, tools = [] }: ModelRequestBody): string | undefined {
  const toolNames = tools.map((tool) => tool.function.name);
  // `indexOf` finds the first place of a name, so a repeat is where the own index differs: in
  // `wait, wait` the second has index 1 but is found at 0.
  const twice = toolNames.find((name, index) => toolNames.indexOf(name) !== index);
  if (twice !== undefined) return `tools: the name ${twice} is used twice`;
  const unfit = toolNames.find((name) => !TOOL_NAME.test(name));
  if (unfit !== undefined) return `tools: no tool can have the name ${unfit}`;

  // The results of a turn follow it at once: providers refuse any other message between them.
  let open = new Set<string>();
  for (const [index, message] of messages.entries()) {
    if (message.role === 'tool') {
      // `delete` is false for an id that is not open, which also catches a second result for the
      // same call, since the first has removed it.
      if (!open.delete(message.tool_call_id ?? '')) {
        return `messages[${index}]: the tool message answers no preceding call (${message.tool_call_id})`;
      }
      continue;
    }
    if (open.size > 0)
      return `messages[${index}]: expected results of the tool calls ${[...open].join(', ')}`;
    if (message.role === 'system' && index > 0 && messages[index - 1].role !== 'system') {
      return `messages[${index}]: System message must be at the beginning.`;
    }
    if (message.role === 'assistant' && !message.tool_calls?.length && !message.content?.length) {
      return `messages[${index}]: an assistant message needs a text or tool calls`;
    }
    const misnamed = message.tool_calls?.find((call) => !TOOL_NAME.test(call.function.name));
    if (misnamed) return `messages[${index}]: no tool can have the name ${misnamed.function.name}`;
    // Undefined for the first message, which therefore clashes with no role. Tool messages have
    // left the loop above, so several results in a row are fine.
    const before = messages[index - 1]?.role;
    if (message.role === before || (message.role === 'user' && before === 'tool')) {
      return `messages[${index}]: Unexpected role '${message.role}' after role '${before}'`;
    }
    // Without calls this is an empty set, and the next message is free to be of another kind.
    open = new Set(message.tool_calls?.map((call) => call.id));
  }
  if (open.size > 0) return `messages: no result follows the tool calls ${[...open].join(', ')}`;
  return undefined;
}
