/*
 * Translates between the Responses interface and the older chat form, so that one script can serve
 * both. `toChatBody` turns a request into chat messages, and `ResponsesEvents` turns the chat
 * frames of an answer into events, with at most one output item open at a time. Item ids come from
 * a counter that the whole module shares, and whether a number is odd or even tells if the item
 * followed a thought. A thought is sealed with its id and model, which `isSealed` later checks by
 * computing the seal again.
 */
import type { ModelRequestBody, RequestMessage } from '../modelRequestRules.ts';

export interface ResponsesItem {
  type?: string;
  id?: string;
  role?: string;
  content?: string | { type: string; text?: string; image_url?: string }[];
  call_id?: string;
  name?: string;
  arguments?: string;
  output?: string;
  encrypted_content?: string;
  phase?: string;
  [field: string]: unknown;
}

/** The body of a request to the Responses interface, as far as tests look into it. */
export interface ResponsesBody {
  model: string;
  input: ResponsesItem[];
  tools?: { type: 'function'; name: string; parameters?: Record<string, unknown> }[];
  tool_choice?: string | { type: 'function'; name: string };
  text?: { format?: { type: string; name: string; schema: Record<string, unknown> } };
  stream?: boolean;
  [field: string]: unknown;
}

/** The same request by the older interface, in which tests and scripts know the conversation. */
export function toChatBody({
  model,
  input,
  tools,
  tool_choice,
  text,
  stream,
}: ResponsesBody): ModelRequestBody {
  const messages: RequestMessage[] = [];
  // Holds a thought until the next item, because the chat form has no message for it and carries
  // it as a field of the answer.
  let thought: { reasoning?: string } = {};
  for (const item of input) {
    if (item.type === 'reasoning') {
      thought = { reasoning: item.encrypted_content };
      continue;
    }
    if (item.type === 'function_call_output') {
      messages.push({ role: 'tool', tool_call_id: item.call_id, content: item.output });
    } else if (item.type === 'function_call') {
      const { call_id: id = '', name = '', arguments: args = '' } = item;
      const call = { id, type: 'function' as const, function: { name, arguments: args } };
      const last = messages.at(-1);
      // Parallel calls are separate items here but belong to one chat message, so a call joins an
      // assistant message directly before it. Two messages would break the rule against the same
      // role twice in a row.
      if (last?.role === 'assistant') last.tool_calls = [...(last.tool_calls ?? []), call];
      else messages.push({ role: 'assistant', content: null, ...thought, tool_calls: [call] });
    } else {
      messages.push({ role: item.role ?? '', content: item.content, ...thought });
    }
    // A thought belongs only to the item right behind it and must not reach a later message.
    thought = {};
  }
  // Absent members are left out rather than set to undefined. A stream always asks for usage,
  // since the frame with the usage is what makes `ResponsesEvents` send its closing event.
  return {
    model,
    messages,
    ...(stream && { stream, stream_options: { include_usage: true } }),
    ...(tools && { tools: tools.map(({ type, ...tool }) => ({ type, function: tool })) }),
    ...(typeof tool_choice === 'object' && {
      tool_choice: { type: 'function', function: { name: tool_choice.name } },
    }),
    ...(text?.format?.schema && {
      response_format: {
        type: 'json_schema',
        json_schema: { name: text.format.name, schema: text.format.schema },
      },
    }),
  };
}

const sealOf = (id: string, model: string) => Buffer.from(`${id} ${model}`).toString('base64url');

/** Whether a thought comes back to the model that has had it. */
export function isSealed({ id = '', encrypted_content }: ResponsesItem, model: string): boolean {
  return encrypted_content === sealOf(id, model);
}

/** Thoughts have even numbers, and what follows a thought has the next one. */
let lastNumber = 1;

interface ChatFrame {
  model?: string;
  choices?: {
    delta?: {
      content?: unknown;
      reasoning?: string;
      tool_calls?: { id?: string; function: { name?: string; arguments?: string } }[];
    };
    finish_reason?: string | null;
  }[];
  usage?: { prompt_tokens: number; completion_tokens: number; total_tokens: number };
}

/** Turns the frames of a scripted answer into the events of the Responses interface. */
export class ResponsesEvents {
  readonly #response: Record<string, unknown>;
  readonly #output: ResponsesItem[] = [];
  readonly #events: object[] = [];
  #open: ResponsesItem | undefined;
  #finish: string | null | undefined;

  constructor(model: string) {
    this.#response = { id: `resp_${crypto.randomUUID()}`, object: 'response', created_at: 1, model };
    this.#emit('response.created', { response: { ...this.#response, status: 'in_progress', output: [] } });
  }

  /** The events that a frame stands for, so far. */
  take({ choices = [], usage }: ChatFrame): object[] {
    for (const { delta = {}, finish_reason } of choices) {
      // Frames before the last carry null, which `??=` passes over; the first real reason stays.
      this.#finish ??= finish_reason;
      if (delta.reasoning) this.#think(delta.reasoning);
      // The opening frame brings an empty text along with the role. It must not begin a message,
      // which would then stand ahead of the thought.
      if (typeof delta.content === 'string' && delta.content !== '') this.#say(delta.content);
      for (const call of delta.tool_calls ?? []) this.#call(call);
    }
    if (usage) this.#end(usage);
    // Empties the list as it returns it, so that no event is handed out twice.
    return this.#events.splice(0);
  }

  /** The whole answer, for a request without a stream. */
  get response(): object {
    // Complete only after a frame with usage: until then the last item is still open and the
    // status is not set.
    return { ...this.#response, output: this.#output };
  }

  #think(text: string): void {
    if (this.#open?.type !== 'reasoning') {
      // Moves to the next even number, from 1 to 2 and from 2 to 4.
      lastNumber += 2 - (lastNumber % 2);
      const id = `rs_${lastNumber}`;
      const encrypted_content = sealOf(id, String(this.#response.model));
      this.#begin({ type: 'reasoning', id, summary: [], encrypted_content });
    }
    this.#emit('response.reasoning_summary_text.delta', { ...this.#place(), summary_index: 0, delta: text });
  }

  #say(text: string): void {
    if (this.#open?.type !== 'message') {
      const content = [{ type: 'output_text', text: '', annotations: [] }];
      const id = `msg_${this.#nextNumber()}`;
      this.#begin({ type: 'message', id, role: 'assistant', phase: 'commentary', content });
    }
    const [part] = this.#open!.content as { text: string }[];
    // Grows the open item itself, so that its closing event carries the whole text.
    part!.text += text;
    this.#emit('response.output_text.delta', { ...this.#place(), content_index: 0, delta: text });
  }

  #call({
    id,
    function: { name, arguments: args = '' },
  }: {
    id?: string;
    function: { name?: string; arguments?: string };
  }) {
    // Only the first piece of a call has an id and begins an item. Pieces without one add to the
    // open item, so they must follow their call directly.
    if (id)
      this.#begin({
        type: 'function_call',
        id: `fc_${this.#nextNumber()}`,
        call_id: id,
        name,
        arguments: '',
      });
    this.#open!.arguments += args;
    if (args) this.#emit('response.function_call_arguments.delta', { ...this.#place(), delta: args });
  }

  /** Odd right behind a thought, else even. */
  #nextNumber(): number {
    // Has to be read before `#begin` closes the thought. After `rs_2` the first call becomes
    // `fc_3` and the second `fc_4`.
    const isBehindThought = this.#open?.type === 'reasoning';
    lastNumber += isBehindThought ? 1 : 2 - (lastNumber % 2);
    return lastNumber;
  }

  #begin(item: ResponsesItem): void {
    // Closing comes first, as it adds the previous item to the output and thereby gives the new
    // one its index.
    this.#close();
    this.#open = item;
    // The event gets a copy, because the item goes on growing before the event is written out;
    // otherwise it would already show later text.
    this.#emit('response.output_item.added', {
      output_index: this.#output.length,
      item: structuredClone(item),
    });
  }

  #close(): void {
    if (!this.#open) return;
    const item = { ...this.#open, status: 'completed' };
    // The item is not yet in the list, so the length is its own index. Pushing first would make it
    // one too high.
    this.#emit('response.output_item.done', { output_index: this.#output.length, item });
    this.#output.push(item);
    this.#open = undefined;
  }

  #end({ prompt_tokens, completion_tokens, total_tokens }: NonNullable<ChatFrame['usage']>): void {
    // The last item must be in the output before the final event takes the whole response.
    this.#close();
    const isWhole = this.#finish !== 'length';
    Object.assign(this.#response, {
      status: isWhole ? 'completed' : 'incomplete',
      incomplete_details: isWhole ? null : { reason: 'max_output_tokens' },
      usage: { input_tokens: prompt_tokens, output_tokens: completion_tokens, total_tokens },
    });
    this.#emit(isWhole ? 'response.completed' : 'response.incomplete', { response: this.response });
  }

  #place(): object {
    return { item_id: this.#open?.id, output_index: this.#output.length };
  }

  #emit(type: string, members: object): void {
    this.#events.push({ type, sequence_number: this.#events.length, ...members });
  }
}
