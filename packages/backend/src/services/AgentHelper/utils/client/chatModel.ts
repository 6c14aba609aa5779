import type { ChatContent, ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { DEFAULT_MAX_TOKENS } from '@tovrel/shared/settings/settingsDefaults.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import type OpenAI from 'openai';
import type { z } from 'zod';
import { abortIfNeeded, createAbortError } from '../../../../util/async/abort.ts';
import { dedupeToolsByName } from '../boundTools.ts';
import { createFunctionTool, toProviderSchema, toToolName } from '../functionTool.ts';
import { extractText } from '../messages/messageText.ts';
import { withOneTypeEach } from '../oneTypeEach.ts';
import type { ChatMessageChunk, TokenUsage } from '../streaming/ChatMessageChunk.ts';
import { readAnswerFrames } from '../streaming/readAnswerFrames.ts';
import { appendStreamedModelResponseChunk } from '../streaming/streamedResponse.ts';
import { ToolCallAssembler, type ToolCallFragment } from '../streaming/toolCallAssembler.ts';
import type { ModelRequest } from './ModelRequest.ts';
import { toModelRequestError } from './ModelRequestError.ts';
import { type ModelEndpoint, readEndpoint } from './modelEndpoint.ts';
import { patientRequests } from './modelFetch.ts';
import { habitsOf, type ModelHabits } from './modelHabits.ts';
import { toProviderMessages } from './providerMessages.ts';
import { nameOrigin, TurnRecorder } from './providerTurn.ts';
import type { ResponsesRequest } from './responsesRequest.ts';

export type ToolChoice = 'auto' | 'none' | 'required' | { type: 'function'; function: { name: string } };

export interface ChatModelSettings {
  model: string;
  apiKey: string;
  baseUrl?: string;
  temperature: number;
  /** The size of the model's window. */
  maxTokens?: number;
  /** Extra request fields of the user's; they win over the temperature. */
  requestParams?: Record<string, unknown>;
}

/** More than models think before a word, in most cases, and less than any of them refuses. */
const MAX_ROOM_TOKENS = 32_000;

export interface StructuredQuestion<T> {
  schema: z.ZodType<T>;
  name: string;
  /** Whether the schema is the format of the answer or that of a function which the model is forced to call. */
  method: 'json_schema' | 'function_calling';
}

/**
 * A client for one model of an OpenAI-compatible endpoint. It retries nothing by itself but a request whose refusal has
 * told how the endpoint wants to be asked. Every failure of a request is a `ModelRequestError`, and every request that
 * its signal ended fails with "AbortError".
 */
export class ChatModel {
  readonly model: string;
  readonly #settings: ChatModelSettings;
  readonly #endpoint: ModelEndpoint;
  readonly #origin: string;
  readonly #habits: ModelHabits;
  readonly #tools: FunctionTool[];
  readonly #toolChoice: ToolChoice | undefined;

  constructor(settings: ChatModelSettings, tools: FunctionTool[] = [], toolChoice?: ToolChoice) {
    this.model = settings.model;
    // A key that was pasted often has a blank at its end, which nobody sees in a field.
    const apiKey = settings.apiKey.trim();
    this.#settings = { ...settings, apiKey };
    this.#endpoint = readEndpoint(this.model, settings.baseUrl, apiKey);
    this.#origin = nameOrigin(this.model, this.#endpoint.baseURL, apiKey);
    this.#habits = habitsOf(this.#origin, this.#endpoint.byResponses);
    this.#tools = tools;
    this.#toolChoice = toolChoice;
  }

  /** The library has hundreds of files, which are read for the first request and not at every start. */
  async #connect(): Promise<OpenAI> {
    if (!/^https?:\/\//i.test(this.#endpoint.baseURL)) {
      throw new Error('The address of the model must begin with "http://" or "https://".');
    }
    const { OpenAI } = await import('openai');
    return new OpenAI({
      apiKey: this.#settings.apiKey,
      baseURL: this.#endpoint.baseURL,
      defaultHeaders: this.#endpoint.headers,
      // What the environment holds for other programs is none of this endpoint's business.
      adminAPIKey: null,
      organization: null,
      project: null,
      maxRetries: 0,
      ...(await patientRequests(this.#endpoint.baseURL)),
    });
  }

  bindTools(tools: FunctionTool[], toolChoice?: ToolChoice): ChatModel {
    return new ChatModel(this.#settings, tools, toolChoice);
  }

  /** Streams the answer; whoever stops reading ends the request. */
  stream(messages: readonly ChatMessage[], signal?: AbortSignal): AsyncGenerator<ChatMessageChunk> {
    const streaming = { stream: true, stream_options: { include_usage: true } };
    return this.#ask({ ...this.#buildRequest(messages), ...streaming }, signal);
  }

  /** Asks without streaming. */
  invoke(messages: readonly ChatMessage[], signal?: AbortSignal): Promise<ChatMessage> {
    return this.#complete(this.#buildRequest(messages), signal);
  }

  /** Asks for an object in the provider's structured-output mode; an answer that does not fit the schema fails. */
  async invokeStructured<T>(
    messages: readonly ChatMessage[],
    { schema, name, method }: StructuredQuestion<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    if (method === 'json_schema') {
      const format = { name, schema: toProviderSchema(schema), strict: true };
      const request = {
        ...this.#buildRequest(messages),
        response_format: { type: 'json_schema', json_schema: format },
      };
      const answer = await this.#complete(request, signal);
      return schema.parse(parseAnswer(String(answer.data.content), name));
    }
    const tool = createFunctionTool(name, `Return the answer for ${name}.`, schema);
    const bound = this.bindTools([tool], { type: 'function', function: { name } });
    const answer = await bound.invoke(messages, signal);
    const call = answer.data.tool_calls?.find((candidate) => candidate.name === name);
    if (!call) throw new Error(`The model did not call the function ${name} with a JSON object.`);
    return schema.parse(call.args);
  }

  /**
   * Asks for more room from now on when an answer has reached its limit, since some endpoints give it little, thoughts
   * included. Answers whether the question is to be put again: nothing whole has come, and there is more room to be had.
   */
  findsMoreRoom({ data }: ChatMessage, said = extractText(data.content)): boolean {
    const { requestParams = {}, maxTokens: window = DEFAULT_MAX_TOKENS } = this.#settings;
    const isOwnLimit = Boolean(requestParams.max_tokens ?? requestParams.max_completion_tokens);
    const { finish_reason, room = 0 } = data.response_metadata ?? {};
    if (finish_reason !== 'length' || isOwnLimit) return false;
    const wanted = Math.min(MAX_ROOM_TOKENS, Math.floor(window / 4));
    if (!this.#habits.makeRoom(wanted, Number(room))) return false;
    const isCallCutOff = Boolean(data.invalid_tool_calls?.length);
    return !data.tool_calls?.length && (isCallCutOff || said.trim() === '');
  }

  async #complete(request: ModelRequest, signal?: AbortSignal): Promise<ChatMessage> {
    let answer: ChatMessageChunk | undefined;
    for await (const chunk of this.#ask({ ...request, stream: false }, signal)) {
      answer = appendStreamedModelResponseChunk(answer, chunk).response;
    }
    if (answer && this.findsMoreRoom(answer)) return this.#complete(request, signal);
    return answer ?? { type: 'ai', data: { content: '' } };
  }

  /** Asks in the way that the endpoint wants, and again when it refuses with another wish. */
  async *#ask(request: ModelRequest, signal?: AbortSignal): AsyncGenerator<ChatMessageChunk> {
    for (;;) {
      const { known: followed, room } = this.#habits;
      let hasBegun = false;
      try {
        for await (const chunk of this.#send(this.#habits.apply(request), signal)) {
          // Some servers name the role before they look at the request.
          hasBegun ||= chunk.data.content.length > 0 || chunk.data.tool_call_chunks !== undefined;
          // By its end, another question may have asked for more.
          const end = chunk.data.response_metadata;
          if (end?.finish_reason && room !== undefined) end.room = room;
          yield chunk;
        }
        this.#habits.confirm(followed);
        return;
      } catch (failure) {
        if (signal?.aborted) throw createAbortError();
        const error = toModelRequestError(failure, this.#settings.apiKey);
        if (hasBegun || !this.#habits.learn(error, followed, room)) throw error;
      }
    }
  }

  async *#send(
    body: ModelRequest | ResponsesRequest,
    signal: AbortSignal | undefined,
  ): AsyncGenerator<ChatMessageChunk> {
    const client = await this.#connect();
    const { path, model } = this.#endpoint.responses;
    const request =
      'input' in body
        ? client.post(path, { body: { ...body, model }, signal })
        : client.post('/chat/completions', { body, signal });
    const answer = await request.asResponse();
    if (!answer.body) throw new Error('Model stream ended without a usable response.');
    const toolCalls = new ToolCallAssembler(this.#tools);
    const turn = new TurnRecorder();
    for await (const frame of readAnswerFrames(answer.body)) {
      abortIfNeeded(signal);
      const chunk = readFrame(frame);
      turn.add(asRecord((frame as RawFrame).choices?.[0]?.delta));
      toolCalls.add(chunk.data.tool_call_chunks ?? []);
      yield chunk;
    }
    abortIfNeeded(signal);
    const calls = toolCalls.finish();
    const additional_kwargs = turn.finish(this.#origin, toolCalls.extras);
    if (Object.keys({ ...calls, ...additional_kwargs }).length === 0) return;
    yield { type: 'ai', data: { content: '', ...calls, additional_kwargs } };
  }

  #buildRequest(messages: readonly ChatMessage[]): ModelRequest {
    return {
      temperature: this.#settings.temperature,
      ...this.#endpoint.fields,
      ...this.#settings.requestParams,
      model: this.model,
      messages: toProviderMessages(messages, this.#origin),
      ...(this.#tools.length > 0 && { tools: toProviderTools(this.#tools) }),
      ...(this.#toolChoice && { tool_choice: this.#toolChoice }),
    };
  }
}

function toProviderTools(tools: readonly FunctionTool[]): FunctionTool[] {
  return dedupeToolsByName(
    tools.map(({ type, function: { name, parameters, ...rest } }) => ({
      type,
      function: {
        name: toToolName(name),
        ...rest,
        ...(parameters && { parameters: withOneTypeEach(parameters) }),
      },
    })),
  );
}

/** What providers really send: every field may be missing, and some add their own. */
interface RawFrame {
  id?: string;
  model?: string;
  choices?: {
    delta?: {
      role?: string;
      content?: ChatContent | null;
      /** What a model says in place of an answer that it will not give. */
      refusal?: string | null;
      tool_calls?: ToolCallFragment[] | null;
    };
    finish_reason?: string | null;
  }[];
  usage?: { prompt_tokens?: number; completion_tokens?: number; total_tokens?: number } | null;
}

function readFrame(frame: RawFrame): ChatMessageChunk {
  const choice = frame.choices?.[0];
  const delta = choice?.delta;
  const content = delta?.content || delta?.refusal || '';
  const fragments = delta?.tool_calls ?? [];
  return {
    // Some providers never name the role: what they say is the assistant's all the same.
    type: delta?.role || content.length > 0 || fragments.length > 0 ? 'ai' : 'generic',
    data: {
      content,
      additional_kwargs: { [RAW_RESPONSE_KEY]: frame },
      response_metadata: {
        ...(frame.model && { model_name: frame.model }),
        ...(choice?.finish_reason && { finish_reason: choice.finish_reason }),
      },
      ...(frame.id && { id: frame.id }),
      ...(fragments.length > 0 && { tool_call_chunks: fragments }),
      ...(frame.usage && { usage_metadata: readUsage(frame.usage) }),
    },
  };
}

function readUsage(usage: NonNullable<RawFrame['usage']>): TokenUsage {
  return {
    input_tokens: usage.prompt_tokens,
    output_tokens: usage.completion_tokens,
    total_tokens: usage.total_tokens,
  };
}

/** The parser's own message quotes the answer, whose words would be read as the cause of the failure. */
function parseAnswer(text: string, name: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`The model's answer for ${name} is not JSON.`);
  }
}
