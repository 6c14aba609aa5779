import { randomUUID } from 'node:crypto';
import type { ChatToolCall, InvalidChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { toToolName } from '../functionTool.ts';

/** A piece of a tool call as one stream frame brings it; a whole call has the same form. */
export interface ToolCallFragment {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | object | null };
  extra_content?: unknown;
}

/** What models of some makers leave around a tool's name, as in "functions.exec_command:0" and "exec_command<|channel|>…". */
const MODELS_OWN_MARKS = /^functions\.|:\d+$|<\|.*$/gs;

interface OpenCall {
  index: number | undefined;
  id: string;
  name: string;
  args: string[];
  extra?: unknown;
}

/** Joins streamed tool-call fragments into calls of the tools that were offered. */
export class ToolCallAssembler {
  readonly #tools: readonly FunctionTool[];
  readonly #calls: OpenCall[] = [];

  constructor(tools: readonly FunctionTool[]) {
    this.#tools = tools;
  }

  add(fragments: readonly ToolCallFragment[]): void {
    for (const fragment of fragments) {
      const call = this.#callOf(fragment);
      // Some providers repeat id and name with every fragment.
      call.id ||= fragment.id ?? '';
      call.name ||= fragment.function?.name ?? '';
      call.extra ??= fragment.extra_content;
      const args = fragment.function?.arguments;
      if (args) call.args.push(typeof args === 'string' ? args : JSON.stringify(args));
    }
  }

  finish(): { tool_calls?: ChatToolCall[]; invalid_tool_calls?: InvalidChatToolCall[] } {
    const valid: ChatToolCall[] = [];
    const invalid: InvalidChatToolCall[] = [];
    for (const call of this.#calls) {
      // A result can only refer to a call with an id; some local servers give none. The chat may go on with a stricter
      // provider, of which some take nine letters and digits and nothing else.
      call.id ||= randomUUID().replaceAll('-', '').slice(0, 9);
      const { id, args } = call;
      const text = args.join('');
      // A fragment that says nothing is no call.
      if (!call.name && text.trim() === '') continue;
      // No tool has this name, and the result that says so tells the model of its mistake.
      const name = this.#findOwnName(call.name) || 'unnamed';
      const parsed = parseArguments(text);
      if (parsed) valid.push({ id, name, args: parsed, type: 'tool_call' });
      else invalid.push({ id, name, args: text, error: 'The arguments are not a JSON object.' });
    }
    return {
      ...(valid.length > 0 && { tool_calls: valid }),
      ...(invalid.length > 0 && { invalid_tool_calls: invalid }),
    };
  }

  /** What the provider has attached to the finished calls, by their ids. */
  get extras(): [id: string, extra: unknown][] {
    return this.#calls.filter(({ extra }) => extra != null).map(({ id, extra }) => [id, extra]);
  }

  /** The provider knows a tool by another name when it would not take the tool's own. */
  #findOwnName(called: string): string {
    const find = (name: string) => this.#tools.find((tool) => toToolName(tool.function.name) === name);
    return (find(called) ?? find(called.replaceAll(MODELS_OWN_MARKS, '')))?.function.name ?? called;
  }

  #callOf(fragment: ToolCallFragment): OpenCall {
    const { index } = fragment;
    const current =
      index === undefined ? this.#calls.at(-1) : this.#calls.findLast((call) => call.index === index);
    if (current && !opensAnotherCall(fragment, current)) return current;
    const call: OpenCall = { index, id: '', name: '', args: [] };
    this.#calls.push(call);
    return call;
  }
}

/** Only a fragment with a name can. Ids tell where there are any; else complete arguments have ended the call. */
function opensAnotherCall({ id, function: part }: ToolCallFragment, current: OpenCall): boolean {
  if (!part?.name || !current.name) return false;
  if (id && current.id) return id !== current.id;
  const text = current.args.join('');
  return text.trimEnd().endsWith('}') && parseArguments(text) !== undefined;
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
