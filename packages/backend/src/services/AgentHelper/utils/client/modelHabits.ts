import { createHash } from 'node:crypto';
import { type ModelRequest, OUTPUT_ITEMS, type RequestMessage } from './ModelRequest.ts';
import type { ModelRequestError } from './ModelRequestError.ts';
import { type ResponsesRequest, toResponsesRequest } from './responsesRequest.ts';

/** One way in which an endpoint wants to be asked for a model. */
interface Habit {
  /** How it says so, which it does once. */
  refusal: RegExp;
  change(request: ModelRequest): ModelRequest | ResponsesRequest;
  /** A habit that is refused itself with these words, and that this one takes the place of. */
  insteadOf?: Habit;
}

/** What Google takes for the signature of a call that another model has made. */
const NO_SIGNATURE = 'skip_thought_signature_validator';

/** Some models are known only to this interface, and say so in other words. */
const BY_RESPONSES: Habit = {
  refusal:
    /use \/v1\/responses|supported in (the )?v1\/(responses|chat)|chatCompletion operation does not work/i,
  change: toResponsesRequest,
};

/** In the order in which they change a request. */
const HABITS: readonly Habit[] = [
  // Many models that reason take no temperature but their own.
  { refusal: /temperature/i, change: ({ temperature, ...request }) => request },
  { refusal: /stream_options/, change: ({ stream_options, ...request }) => request },
  {
    refusal: /use 'max_completion_tokens'/i,
    change: ({ max_tokens, ...request }) => ({ max_completion_tokens: max_tokens, ...request }),
  },
  { refusal: /length (of )?9\b|\bid'.*string too long/, change: changeMessages(withShortIds) },
  { refusal: /single tool-calls/i, change: withSingleCalls },
  // DeepSeek and Kimi: each answer wants its thoughts, also one that had none or is another model's. An empty text
  // counts as none. A broker has another name for them.
  {
    refusal: /provider returned error.*reasoning_content.*(missing|passed back)/i,
    change: changeAnswers(({ reasoning, ...answer }) => ({ ...answer, reasoning: reasoning || ' ' })),
  },
  {
    refusal: /reasoning_content.*(missing|passed back)/i,
    change: changeAnswers(({ reasoning_content, reasoning, ...answer }) => ({
      ...answer,
      reasoning_content: reasoning_content || reasoning || ' ',
    })),
  },
  { refusal: /OpenRouter reasoning details/i, change: changeAnswers(withReasoningDetails) },
  { refusal: /thought_signature/, change: changeAnswers(withThoughtSignature) },
  // Thoughts that an endpoint gives and does not take back, or no longer knows for its own.
  {
    refusal:
      /(?=.*\b(reasoning|reasoning_content|reasoning_details|extra_content)\b)(?=.*(unsupported|not permitted|unknown|unrecognized))|encrypted content|'rs_\w+'|invalid.*signature/i,
    change: changeAnswers(withoutThoughts),
  },
  {
    refusal: /^40[345]\b|api\.responses|responses.*not (supported|available|enabled)/i,
    change: (request) => ({ ...request, reasoning_effort: 'none' }),
    insteadOf: BY_RESPONSES,
  },
  BY_RESPONSES,
];

/** The least room for an answer that is worth asking for. */
const MIN_ROOM_TOKENS = 4096;

/** How an endpoint wants to be asked for a model, as far as its answers have told. */
export class ModelHabits {
  /** A new list with every lesson, so that each request can tell which it has followed. */
  known: readonly Habit[];
  /** Those of the latest request that was accepted: a later failure is none of theirs. */
  #proven: readonly Habit[];
  /** The tokens for an answer, where the endpoint gives too few unless it is asked for more. */
  room: number | undefined;
  /** More than these were refused. */
  #maxRoom = Infinity;

  constructor(byResponses = false) {
    this.known = this.#proven = byResponses ? [BY_RESPONSES] : [];
  }

  apply(request: ModelRequest): ModelRequest | ResponsesRequest {
    const hasRoom = request.max_tokens !== undefined || request.max_completion_tokens !== undefined;
    const roomy = this.room === undefined || hasRoom ? request : { ...request, max_tokens: this.room };
    return this.known.reduce<ModelRequest | ResponsesRequest>(
      // The one that makes another kind of request of it is the last.
      (changed, habit) => habit.change(changed as ModelRequest),
      roomy,
    );
  }

  /** Answers whether a refusal tells how to ask better than with the `followed` habits and for that `room`. */
  learn({ message, status = 400 }: ModelRequestError, followed: readonly Habit[], room?: number): boolean {
    // Servers of one's own answer 500 when a model's chat template does not take the conversation.
    if (status > 500 || status === 429) return false;
    const lesson = HABITS.find(
      (habit) =>
        !followed.includes(habit) &&
        (!habit.insteadOf ||
          (followed.includes(habit.insteadOf) && !this.#proven.includes(habit.insteadOf))) &&
        habit.refusal.test(message),
    );
    if (lesson) {
      this.known = HABITS.filter(
        (habit) => habit === lesson || (this.known.includes(habit) && habit !== lesson.insteadOf),
      );
      return true;
    }
    if (room === undefined || !/max_(\w+_)?tokens/.test(message)) {
      // What has not helped was no lesson: a closed account refuses each way of asking.
      this.known = this.#proven;
      return false;
    }
    // More than the model ever says, or than the conversation leaves.
    this.#maxRoom = Math.min(this.#maxRoom, Math.floor(room / 2));
    this.room = this.#maxRoom < MIN_ROOM_TOKENS ? undefined : this.#maxRoom;
    return true;
  }

  /** Learns that a request was accepted which has followed these habits. */
  confirm(followed: readonly Habit[]): void {
    this.#proven = followed;
  }

  /** Asks for longer answers from now on; false where no more is to be had than an answer has `had`. */
  makeRoom(tokens: number, had: number): boolean {
    const room = Math.min(tokens, this.#maxRoom);
    if (room < MIN_ROOM_TOKENS || had >= room) return false;
    this.room = Math.max(room, this.room ?? 0);
    return true;
  }
}

const habitsByOrigin = new Map<string, ModelHabits>();

export function habitsOf(origin: string, byResponses: boolean): ModelHabits {
  const key = byResponses ? `${origin}/responses` : origin;
  const habits = habitsByOrigin.get(key) ?? new ModelHabits(byResponses);
  habitsByOrigin.set(key, habits);
  return habits;
}

function changeMessages(change: (message: RequestMessage) => RequestMessage): Habit['change'] {
  return (request) => ({ ...request, messages: request.messages.map(change) });
}

function changeAnswers(change: (answer: RequestMessage) => RequestMessage): Habit['change'] {
  return changeMessages((message) => (message.role === 'assistant' ? change(message) : message));
}

function withShortIds({ tool_calls, tool_call_id, ...message }: RequestMessage): RequestMessage {
  return {
    ...message,
    ...(tool_calls && { tool_calls: tool_calls.map((call) => ({ ...call, id: toShortId(call.id) })) }),
    ...(tool_call_id !== undefined && { tool_call_id: toShortId(tool_call_id) }),
  };
}

function toShortId(id: string): string {
  return /^[a-z\d]{9}$/i.test(id) ? id : createHash('sha256').update(id).digest('hex').slice(0, 9);
}

/** Each call with its result behind it, as if the model had made them one after another. */
function withSingleCalls(request: ModelRequest): ModelRequest {
  const messages = request.messages.flatMap((message, index, all) => {
    const { role, tool_calls: calls = [] } = message;
    if (role === 'tool') return [];
    if (calls.length === 0) return message;
    const results = all.slice(index + 1, index + 1 + calls.length);
    return calls.flatMap((call, place) => [
      { ...(place === 0 ? message : { role, content: null }), tool_calls: [call] },
      ...results.filter((result) => result.tool_call_id === call.id),
    ]);
  });
  return { ...request, messages };
}

function withReasoningDetails(answer: RequestMessage): RequestMessage {
  const { tool_calls: calls, reasoning_details: details } = answer;
  if (!calls || details) return answer;
  const signature = { type: 'reasoning.encrypted', data: NO_SIGNATURE, format: 'google-gemini-v1', index: 0 };
  return { ...answer, reasoning_details: calls.map(({ id }) => ({ ...signature, id })) };
}

function withThoughtSignature(answer: RequestMessage): RequestMessage {
  const [first, ...others] = answer.tool_calls ?? [];
  if (!first || first.extra_content) return answer;
  const signed = { ...first, extra_content: { google: { thought_signature: NO_SIGNATURE } } };
  return { ...answer, tool_calls: [signed, ...others] };
}

function withoutThoughts(answer: RequestMessage): RequestMessage {
  const { reasoning, reasoning_content, reasoning_details, [OUTPUT_ITEMS]: _, ...rest } = answer;
  const calls = rest.tool_calls?.map(({ extra_content, ...call }) => call);
  return { ...rest, ...(calls && { tool_calls: calls }) };
}
