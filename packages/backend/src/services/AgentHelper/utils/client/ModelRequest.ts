/** The key of an answer's items by the Responses interface. Nothing under a symbol leaves the process. */
export const OUTPUT_ITEMS = Symbol('output items');

export interface RequestToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
  extra_content?: unknown;
}

/** A message in the form of the chat-completions interface, as far as the runtime knows it. */
export interface RequestMessage {
  role: string;
  content?: unknown;
  tool_calls?: RequestToolCall[];
  tool_call_id?: string;
  [OUTPUT_ITEMS]?: readonly unknown[];
  [field: string]: unknown;
}

/** A request in the form of the chat-completions interface, with whatever fields the user adds. */
export interface ModelRequest {
  model: string;
  messages: RequestMessage[];
  [field: string]: unknown;
}
