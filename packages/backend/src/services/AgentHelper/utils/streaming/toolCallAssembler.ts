import { randomUUID } from 'node:crypto';
import type { ChatToolCall, InvalidChatToolCall } from '@tovrel/shared/chatMessages.ts';
import { isPlainObject } from '@tovrel/shared/plainObject.ts';

/** A piece of a tool call as one stream frame brings it; a whole call has the same form. */
export interface ToolCallFragment {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | null };
}

interface OpenCall {
  index: number | undefined;
  id: string;
  name: string;
  args: string[];
}

/** Joins streamed tool-call fragments into calls. */
export class ToolCallAssembler {
  readonly #calls: OpenCall[] = [];

  add(fragments: readonly ToolCallFragment[]): void {
    for (const fragment of fragments) {
      const call = this.#callOf(fragment);
      // Some providers repeat id and name with every fragment.
      call.id ||= fragment.id ?? '';
      call.name ||= fragment.function?.name ?? '';
      if (fragment.function?.arguments) call.args.push(fragment.function.arguments);
    }
  }

  finish(): { tool_calls?: ChatToolCall[]; invalid_tool_calls?: InvalidChatToolCall[] } {
    const valid: ChatToolCall[] = [];
    const invalid: InvalidChatToolCall[] = [];
    for (const { id: givenId, name, args } of this.#calls) {
      // A result can only refer to a call with an id; some local servers give none.
      const id = givenId || `call_${randomUUID()}`;
      const text = args.join('');
      const parsed = parseArguments(text);
      if (name && parsed) valid.push({ id, name, args: parsed, type: 'tool_call' });
      else invalid.push({ id, name, args: text, error: 'The arguments are not a JSON object.' });
    }
    return {
      ...(valid.length > 0 && { tool_calls: valid }),
      ...(invalid.length > 0 && { invalid_tool_calls: invalid }),
    };
  }

  /** A fragment belongs to the call of its index, unless it brings the id of another call. */
  #callOf({ index, id }: ToolCallFragment): OpenCall {
    const current =
      index === undefined ? this.#calls.at(-1) : this.#calls.findLast((call) => call.index === index);
    if (current && (!id || !current.id || current.id === id)) return current;
    const call: OpenCall = { index, id: '', name: '', args: [] };
    this.#calls.push(call);
    return call;
  }
}

function parseArguments(text: string): Record<string, unknown> | undefined {
  if (text.trim() === '') return {};
  try {
    const value: unknown = JSON.parse(text);
    return isPlainObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
