import type { ChatContent, ChatMessage, ChatMessageData } from '@tovrel/shared/chat/chatMessages.ts';
import { RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { DEFAULT_OPENAI_BASE_URL } from '@tovrel/shared/settings/settingsDefaults.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import type OpenAI from 'openai';
import { APIError } from 'openai/core/error';
import type { ChatCompletion, ChatCompletionCreateParams } from 'openai/resources/chat/completions';
import type { z } from 'zod';
import { abortIfNeeded, createAbortError } from '../../../../util/async/abort.ts';
import { dedupeToolsByName } from '../boundTools.ts';
import { createFunctionTool, toProviderSchema, toToolName } from '../functionTool.ts';
import { isWebPage, providerError, readAnswerFrames, webPageError } from '../streaming/readAnswerFrames.ts';
import { ToolCallAssembler, type ToolCallFragment } from '../streaming/toolCallAssembler.ts';
import { toModelRequestError } from './ModelRequestError.ts';
import { patientRequests } from './modelFetch.ts';
import { toProviderMessages } from './providerMessages.ts';
import { keepProviderTurn } from './providerTurn.ts';

export interface TokenUsage {
  input_tokens?: number;
  output_tokens?: number;
  total_tokens?: number;
}

/**
 * A piece of a streamed answer. Its type is "ai", or "generic" when it holds neither a role nor anything to say.
 * The last piece of an answer brings its tool calls, complete; the pieces before only show their fragments.
 */
export interface ChatMessageChunk extends ChatMessage {
  type: 'ai' | 'generic';
  data: ChatMessageData & { usage_metadata?: TokenUsage; tool_call_chunks?: ToolCallFragment[] };
}

export type ToolChoice = 'auto' | 'none' | 'required' | { type: 'function'; function: { name: string } };

export interface ChatModelSettings {
  model: string;
  apiKey: string;
  baseUrl?: string;
  temperature: number;
  /** Extra request fields of the user's; they win over the temperature. */
  requestParams?: Record<string, unknown>;
}

export interface StructuredQuestion<T> {
  schema: z.ZodType<T>;
  name: string;
  /** Whether the schema is the format of the answer or that of a function which the model is forced to call. */
  method: 'json_schema' | 'function_calling';
}

/** The models that have refused a temperature, by their names and addresses. */
const withOwnTemperature = new Set<string>();

/**
 * A client for one model of an OpenAI-compatible endpoint. It retries nothing by itself but a request that was refused
 * for its temperature. Every failure of a request is a `ModelRequestError`, and every request that its signal ended
 * fails with "AbortError".
 */
export class ChatModel {
  readonly model: string;
  readonly #settings: ChatModelSettings;
  readonly #tools: FunctionTool[];
  readonly #toolChoice: ToolChoice | undefined;

  constructor(settings: ChatModelSettings, tools: FunctionTool[] = [], toolChoice?: ToolChoice) {
    this.model = settings.model;
    // A key or an address that was pasted often has a blank at its end, which nobody sees in a field.
    this.#settings = { ...settings, apiKey: settings.apiKey.trim(), baseUrl: settings.baseUrl?.trim() };
    this.#tools = tools;
    this.#toolChoice = toolChoice;
  }

  /** The library has hundreds of files, which are read for the first request and not at every start. */
  async #completions(): Promise<OpenAI.Chat.Completions> {
    const { OpenAI } = await import('openai');
    const { apiKey, baseUrl } = this.#settings;
    const client = new OpenAI({
      apiKey,
      baseURL: baseUrl || DEFAULT_OPENAI_BASE_URL,
      // What the environment holds for other programs is none of this endpoint's business.
      adminAPIKey: null,
      organization: null,
      project: null,
      maxRetries: 0,
      ...(await patientRequests()),
    });
    return client.chat.completions;
  }

  bindTools(tools: FunctionTool[], toolChoice?: ToolChoice): ChatModel {
    return new ChatModel(this.#settings, tools, toolChoice);
  }

  /** Streams the answer; whoever stops reading ends the request. */
  async *stream(messages: readonly ChatMessage[], signal?: AbortSignal): AsyncGenerator<ChatMessageChunk> {
    const toolCalls = new ToolCallAssembler(this.#tools);
    let reasoning: string | undefined;
    try {
      const completions = await this.#completions();
      const { body } = await this.#send(this.#buildRequest(messages), (request) =>
        completions
          .create({ ...request, stream: true, stream_options: { include_usage: true } }, { signal })
          .asResponse(),
      );
      if (!body) throw new Error('Model stream ended without a usable response.');
      for await (const frame of readAnswerFrames(body) as AsyncIterable<RawFrame>) {
        abortIfNeeded(signal);
        const chunk = readFrame(frame);
        const thought = frame.choices?.[0]?.delta?.reasoning_content;
        if (typeof thought === 'string') reasoning = (reasoning ?? '') + thought;
        toolCalls.add(chunk.data.tool_call_chunks ?? []);
        yield chunk;
      }
    } catch (failure) {
      throw signal?.aborted ? createAbortError() : toModelRequestError(failure, this.#settings.apiKey);
    }
    abortIfNeeded(signal);
    const calls = finishToolCalls(toolCalls, this.model, reasoning);
    if (calls) yield { type: 'ai', data: { content: '', ...calls } };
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
        response_format: { type: 'json_schema' as const, json_schema: format },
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

  async #complete(request: ChatCompletionCreateParams, signal?: AbortSignal): Promise<ChatMessage> {
    try {
      const completions = await this.#completions();
      const completion = await this.#send(request, (accepted) =>
        completions.create({ ...accepted, stream: false }, { signal }),
      );
      abortIfNeeded(signal);
      return readCompletion(completion, this.model, this.#tools);
    } catch (failure) {
      throw signal?.aborted ? createAbortError() : toModelRequestError(failure, this.#settings.apiKey);
    }
  }

  /** Many models that reason take no temperature but their own, and are asked once more without one. */
  async #send<T>(
    request: ChatCompletionCreateParams,
    send: (request: ChatCompletionCreateParams) => PromiseLike<T>,
  ): Promise<T> {
    const { temperature, ...rest } = request;
    const name = `${this.model} ${this.#settings.baseUrl}`;
    if (withOwnTemperature.has(name)) return send(rest);
    try {
      return await send(request);
    } catch (error) {
      if (!(error instanceof APIError) || error.status !== 400 || !/temperature/i.test(error.message))
        throw error;
      withOwnTemperature.add(name);
      return send(rest);
    }
  }

  #buildRequest(messages: readonly ChatMessage[]): ChatCompletionCreateParams {
    return {
      temperature: this.#settings.temperature,
      ...this.#settings.requestParams,
      model: this.model,
      messages: toProviderMessages(messages, this.model),
      ...(this.#tools.length > 0 && { tools: toProviderTools(this.#tools) }),
      ...(this.#toolChoice && { tool_choice: this.#toolChoice }),
    };
  }
}

function toProviderTools(tools: readonly FunctionTool[]): FunctionTool[] {
  return dedupeToolsByName(
    tools.map((tool) => ({
      ...tool,
      function: { ...tool.function, name: toToolName(tool.function.name) },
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
      reasoning_content?: unknown;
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

function readCompletion(
  completion: ChatCompletion,
  model: string,
  tools: readonly FunctionTool[],
): ChatMessage {
  const choice = completion.choices?.[0];
  // Some gateways report a failure with status 200.
  if (!choice) throw toStatusOkError(completion);
  const toolCalls = new ToolCallAssembler(tools);
  toolCalls.add((choice.message.tool_calls ?? []).map((call, index) => ({ ...call, index })));
  const calls = finishToolCalls(toolCalls, model, asRecord(choice.message).reasoning_content);
  return {
    type: 'ai',
    data: {
      content: choice.message.content || choice.message.refusal || '',
      ...calls,
      additional_kwargs: { ...calls?.additional_kwargs, [RAW_RESPONSE_KEY]: completion },
      response_metadata: { model_name: completion.model, finish_reason: choice.finish_reason },
      id: completion.id,
      ...(completion.usage && { usage_metadata: readUsage(completion.usage) }),
    },
  };
}

/** The calls of an answer, with what must go back with them; nothing for an answer without calls. */
function finishToolCalls(toolCalls: ToolCallAssembler, model: string, reasoning: unknown) {
  const calls = toolCalls.finish();
  if (!calls.tool_calls && !calls.invalid_tool_calls) return undefined;
  const { extras } = toolCalls;
  const additional_kwargs = keepProviderTurn({
    model,
    ...(typeof reasoning === 'string' && { reasoning_content: reasoning }),
    ...(extras.length > 0 && { callExtras: extras }),
  });
  return { ...calls, additional_kwargs };
}

function toStatusOkError(document: unknown): Error {
  if (typeof document === 'string' && isWebPage(document)) return webPageError();
  const error = (document as { error?: object } | null)?.error;
  return error ? providerError(error) : new Error('The model endpoint answered without a choice.');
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
