/*
 * Imitates the refusals of Mistral's chat interface. It looks at the fields of the request first
 * and then at each message in turn: its fields, its call ids and its place behind the previous
 * one. The first fault is returned in one of two forms, a 422 with a list of details or a 400 with
 * a flat error. The call ids that it hands out are made to fit the pattern that it demands of
 * them.
 */
import type { RequestMessage } from '../modelRequestRules.ts';
import { findUnknownField, type Provider, type Refusal } from './Provider.ts';

const REQUEST_FIELDS = [
  ...['model', 'messages', 'tools', 'tool_choice', 'parallel_tool_calls', 'response_format', 'stream'],
  ...['temperature', 'top_p', 'max_tokens', 'stop', 'random_seed', 'presence_penalty', 'frequency_penalty'],
  ...['n', 'prediction', 'prompt_mode', 'safe_prompt', 'reasoning_effort'],
];
const MESSAGE_FIELDS: Record<string, string[]> = {
  system: ['role', 'content'],
  user: ['role', 'content'],
  assistant: ['role', 'content', 'tool_calls', 'prefix'],
  tool: ['role', 'content', 'tool_call_id', 'name'],
};
const CALL_ID = /^[a-zA-Z0-9]{9}$/;

export const mistral: Provider = {
  refuse({ messages, ...request }) {
    const field = findUnknownField(request, REQUEST_FIELDS);
    if (field) return refuseField(['body', field]);
    for (const [index, message] of messages.entries()) {
      // A role that is not in the table gets an empty list, so the first field of such a message
      // is refused.
      const unknown = findUnknownField(message, MESSAGE_FIELDS[message.role] ?? []);
      if (unknown) return refuseField(['body', 'messages', index, message.role, unknown]);
      const id = idsOf(message).find((candidate) => !CALL_ID.test(candidate));
      if (id !== undefined) {
        const message = `Tool call id was ${id} but must be a-z, A-Z, 0-9, with a length of 9.`;
        return refuseOrder(message, 'invalid_function_call', '3280');
      }
      const before = messages[index - 1]?.role;
      if (message.role === 'user' && before === 'tool') {
        return refuseOrder(
          "Unexpected role 'user' after role 'tool'",
          'invalid_request_message_order',
          '3230',
        );
      }
    }
    return undefined;
  },
  // Cuts the filler to what the number leaves of nine characters: 1 becomes `call00001` and 12
  // becomes `call00012`.
  callId: (number) => String(number).padStart(9, 'call00000'),
  think: (text) => ({ content: [{ type: 'thinking', thinking: [{ type: 'text', text }] }] }),
};

/**
 * Calls and results go through the same check, so a result with an unfit id is refused as well.
 */
function idsOf({ tool_call_id, tool_calls = [] }: RequestMessage): string[] {
  return [...tool_calls.map(({ id }) => id), ...(tool_call_id === undefined ? [] : [tool_call_id])];
}

function refuseField(loc: (string | number)[]): Refusal {
  const detail = [{ type: 'extra_forbidden', loc, msg: 'Extra inputs are not permitted' }];
  return { status: 422, body: { detail } };
}

function refuseOrder(message: string, type: string, code: string): Refusal {
  return { status: 400, body: { object: 'error', message, type, param: null, code } };
}
