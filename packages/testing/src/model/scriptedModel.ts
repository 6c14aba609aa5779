import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { findRequestFault, type ModelRequestBody, type RequestToolCall } from './modelRequestRules.ts';
import type { Provider } from './providers/Provider.ts';
import { ResponsesEvents, toChatBody } from './providers/responsesApi.ts';

/** Holds an answer at one point: `reached` tells the test that the model stands there, `release` lets it go on. */
export class Pause {
  readonly #reached = Promise.withResolvers<void>();
  readonly #released = Promise.withResolvers<void>();
  readonly reached = this.#reached.promise;

  release(): void {
    this.#released.resolve();
  }

  /** For the endpoint: resolves when the test releases the answer. */
  enter(): Promise<void> {
    this.#reached.resolve();
    return this.#released.promise;
  }
}

export interface ScriptedUsage {
  prompt: number;
  completion: number;
  /** The sum when absent. */
  total?: number;
}

/**
 * One part of a scripted answer, in the order in which it is sent:
 * a piece of text, a piece of reasoning, a tool call, a frame or delta of the test's own making, a pause (before
 * anything else it holds back even the status line), the cut of the connection, or a raw text that ends the body.
 * `finish`, `usage` and `roleless` say something about the whole answer; `status` answers an HTTP error or a web page
 * instead.
 */
export type AnswerPart =
  | string
  | Pause
  | { reasoning: string }
  | { call: string; args: Record<string, unknown> | string; id?: string }
  | { delta: Record<string, unknown> }
  | { frame: Record<string, unknown> }
  | { cut: true }
  | { endWith: string }
  | { finish: string | null }
  | { usage: ScriptedUsage }
  | { roleless: true }
  | { status: number; error: { message: string; [field: string]: unknown }; retryAfter?: string }
  | { status: number; page: string };

export type ScriptedAnswer = string | AnswerPart[];

/** Which main requests an answer is for: all that are absent match. */
export interface AnswerScope {
  model?: string;
  /** A text that stands in a message of the conversation, such as a marker in the test's first message. */
  session?: string;
  when?: (body: ModelRequestBody) => boolean;
}

export interface RecordedRequest {
  body: ModelRequestBody;
  /** The name of the side decision that the request asks for; absent for a main request. */
  decision?: string;
  /** `performance.now()` when the whole request had arrived. */
  receivedAt: number;
  /** Resolves when the client closes the connection before the answer is complete. */
  abandoned: Promise<void>;
}

export interface ScriptedModelOptions {
  apiKey?: string;
  /** What answers report that bring no usage of their own. */
  usage?: ScriptedUsage;
  /** Benchmarks switch this off: the kept bodies would count as the system's memory. */
  keepRequests?: boolean;
  /** Whose rules and habits the endpoint has besides those that all share. */
  provider?: Provider;
}

/** What side decisions are answered by default. */
const DECISIONS: Record<string, Record<string, unknown>> = {
  exec_command_parallel_audit: { decision: 'wait', reason: 'quick' },
  write_stdin: { decision: 'allow', reason: 'ok' },
  task_completion_guard: { is_fully_completed: true, reason: 'done' },
  task_continue_instruction: { continue_instruction: 'go on' },
  self_correction_audit: { is_on_reasonable_path: true, reason: 'ok' },
  self_correction_instruction: { correction_instruction: 'Check the last result again.' },
  history_compaction: { summary: 'SUM' },
};

const DECISION_TOOL_PREFIX = 'decision_';
const CHARS_PER_TOKEN = 4;

/** Azure has the older interface below the name of each deployment, and both below "v1". */
const AZURE_PATH = /^\/openai\/(v1|deployments\/[^/]+(?=\/chat\/))\//;

/**
 * An OpenAI-compatible endpoint on loopback whose answers a test writes. Side decisions are told apart by their
 * content and answered by themselves; every other request takes the next expected answer of its scope.
 */
export class ScriptedModel {
  readonly apiKey: string;
  readonly requests: RecordedRequest[] = [];
  /** Requests that a real provider would refuse and main requests without a script; `close` fails with them. */
  readonly #problems: string[] = [];
  /** What the provider has refused, in its own words. */
  readonly refusals: string[] = [];
  usage: ScriptedUsage;

  readonly #provider: Provider | undefined;
  readonly #keepRequests: boolean;
  readonly #expected: { scope: AnswerScope; parts: AnswerPart[] }[] = [];
  readonly #decisions = new Map<string, Record<string, unknown> | AnswerPart[]>(Object.entries(DECISIONS));
  readonly #server = createServer((request, response) => void this.#serve(request, response));
  #lastCallNumber = 0;

  constructor(options: ScriptedModelOptions = {}) {
    this.apiKey = options.apiKey ?? 'test-key';
    this.usage = options.usage ?? { prompt: 10, completion: 5 };
    this.#keepRequests = options.keepRequests ?? true;
    this.#provider = options.provider;
  }

  async listen(): Promise<this> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    return this;
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/v1`;
  }

  /** Main requests, in contrast to side decisions. */
  get mainRequests(): RecordedRequest[] {
    return this.requests.filter((request) => request.decision === undefined);
  }

  /** Queues the answer to the next main request of the scope. */
  expect(answer: ScriptedAnswer, scope: AnswerScope = {}): this {
    this.#expected.push({ scope, parts: typeof answer === 'string' ? [answer] : answer });
    return this;
  }

  /** Changes what a side decision is answered from now on: an object, or the parts of an answer. */
  decide(name: string, answer: Record<string, unknown> | AnswerPart[]): this {
    this.#decisions.set(name, answer);
    return this;
  }

  /** Ends all connections; fails when a request was faulty or unexpected. */
  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
    if (this.#problems.length > 0) throw new Error(`The scripted model met:\n${this.#problems.join('\n')}`);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    try {
      for await (const chunk of request) chunks.push(chunk);
    } catch {
      return; // The client went away before its request was complete.
    }
    const path = request.url!.replace(AZURE_PATH, '/v1/').replace(/\?api-version=.*/, '');
    const route = `${request.method} ${path}`;
    if (!['GET /v1/models', 'POST /v1/chat/completions', 'POST /v1/responses'].includes(route)) {
      return sendError(response, 404, { message: `no such path: ${route}` });
    }
    if (request.headers.authorization !== `Bearer ${this.apiKey}`) {
      return sendError(response, 401, { message: 'invalid api key' });
    }
    if (route === 'GET /v1/models') {
      return sendJson(response, 200, { object: 'list', data: [{ id: 'fake-main', object: 'model' }] });
    }
    const body = JSON.parse(Buffer.concat(chunks).toString('utf8'));
    const refusal = this.#provider?.refuse(body, path);
    if (refusal) {
      this.refusals.push(JSON.stringify(refusal.body));
      return sendJson(response, refusal.status, refusal.body);
    }
    const events = route === 'POST /v1/responses' ? new ResponsesEvents(body.model) : undefined;
    await this.#complete(events ? toChatBody(body) : body, response, events);
  }

  async #complete(
    body: ModelRequestBody,
    response: ServerResponse,
    events: ResponsesEvents | undefined,
  ): Promise<void> {
    const abandoned = new Promise<void>((resolve) => {
      response.once('close', () => {
        if (!response.writableFinished) resolve();
      });
    });
    const decision = this.#recogniseDecision(body);
    if (this.#keepRequests) {
      this.requests.push({
        body,
        ...(decision && { decision: decision.name }),
        receivedAt: performance.now(),
        abandoned,
      });
    }
    const fault = findRequestFault(body);
    if (fault) {
      this.#note(fault);
      return sendError(response, 400, { message: fault });
    }
    const parts = decision?.parts ?? this.#takeExpected(body);
    if (!parts) {
      const last = JSON.stringify(body.messages.at(-1))?.slice(0, 500);
      this.#note(`unexpected request to ${body.model}, last message: ${last}`);
      return sendError(response, 400, { message: 'no answer is scripted for this request' });
    }
    const answer = new AnswerWriter(body, response, () => this.#nextCallId(), this.usage, {
      provider: this.#provider,
      events,
    });
    await answer.send(parts, abandoned);
  }

  #nextCallId(): string {
    const number = ++this.#lastCallNumber;
    return this.#provider?.callId?.(number) ?? `call_${number}`;
  }

  /** At once, since a test that waits in vain for the answer fails by itself, and its runner shows no second failure. */
  #note(problem: string): void {
    this.#problems.push(problem);
    console.error(`The scripted model met: ${problem}`);
  }

  #takeExpected(body: ModelRequestBody): AnswerPart[] | undefined {
    const index = this.#expected.findIndex(({ scope }) => {
      if (scope.model !== undefined && scope.model !== body.model) return false;
      if (scope.session !== undefined && !mentions(body, scope.session)) return false;
      return scope.when?.(body) ?? true;
    });
    if (index < 0) return undefined;
    const { parts } = this.#expected[index]!;
    const limit = Number(body.max_tokens ?? this.#provider?.answerLimit ?? Infinity);
    if (lengthOf(parts) > limit * CHARS_PER_TOKEN) {
      // The model has thought for all that time, and its answer waits for a request with more room.
      return [{ reasoning: 'Hm. '.repeat(limit) }, { finish: 'length' }];
    }
    this.#expected.splice(index, 1);
    return parts;
  }

  /** A decision is asked as the only tool, as the forced tool, or as the schema of the whole answer. */
  #recogniseDecision(body: ModelRequestBody): { name: string; parts: AnswerPart[] } | undefined {
    const forced = typeof body.tool_choice === 'object' ? body.tool_choice.function.name : undefined;
    const tools = body.tools ?? [];
    const tool = forced
      ? tools.find((candidate) => candidate.function.name === forced)
      : tools.length === 1 && tools[0]!.function.name.startsWith(DECISION_TOOL_PREFIX)
        ? tools[0]
        : undefined;
    const schema = tool?.function.parameters ?? body.response_format?.json_schema?.schema;
    const toolName = tool?.function.name;
    const name =
      toolName && this.#decisions.has(toolName.replace(DECISION_TOOL_PREFIX, ''))
        ? toolName.replace(DECISION_TOOL_PREFIX, '')
        : decisionOfSchema(schema);
    const answer = name === undefined ? undefined : this.#decisions.get(name);
    if (name === undefined || !answer) return undefined;
    if (Array.isArray(answer)) return { name, parts: answer };
    return { name, parts: toolName ? [{ call: toolName, args: answer }] : [JSON.stringify(answer)] };
  }
}

export function startScriptedModel(options?: ScriptedModelOptions): Promise<ScriptedModel> {
  return new ScriptedModel(options).listen();
}

/** Finds the decision whose default answer has the schema's properties and an allowed `decision` value. */
function decisionOfSchema(schema: Record<string, unknown> | undefined): string | undefined {
  const properties = schema?.properties as Record<string, { enum?: unknown[] }> | undefined;
  if (!properties) return undefined;
  const keys = Object.keys(properties).sort().join();
  return Object.entries(DECISIONS).find(([, answer]) => {
    if (Object.keys(answer).sort().join() !== keys) return false;
    return properties.decision?.enum?.includes(answer.decision) ?? true;
  })?.[0];
}

function mentions(body: ModelRequestBody, text: string): boolean {
  return body.messages.some(({ content }) =>
    typeof content === 'string' ? content.includes(text) : JSON.stringify(content ?? '').includes(text),
  );
}

function lengthOf(parts: readonly AnswerPart[]): number {
  return parts.reduce((sum, part) => {
    if (typeof part === 'string') return sum + part.length;
    return sum + ('reasoning' in part ? part.reasoning.length : 0);
  }, 0);
}

function sendJson(response: ServerResponse, status: number, document: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(document));
}

function sendError(response: ServerResponse, status: number, error: Record<string, unknown>): void {
  sendJson(response, status, { error });
}

/** Sends one answer, streamed or whole, as the request asks for it. */
class AnswerWriter {
  readonly #body: ModelRequestBody;
  readonly #response: ServerResponse;
  readonly #nextCallId: () => string;
  readonly #head: { id: string; created: number; model: string };
  readonly #provider: Provider | undefined;
  /** Present when the request came by the Responses interface. */
  readonly #events: ResponsesEvents | undefined;
  #usage: ScriptedUsage;

  constructor(
    body: ModelRequestBody,
    response: ServerResponse,
    nextCallId: () => string,
    usage: ScriptedUsage,
    { provider, events }: { provider: Provider | undefined; events: ResponsesEvents | undefined },
  ) {
    this.#provider = provider;
    this.#events = events;
    this.#body = body;
    this.#response = response;
    this.#nextCallId = nextCallId;
    this.#usage = usage;
    this.#head = {
      id: `chatcmpl-${crypto.randomUUID()}`,
      created: Math.floor(Date.now() / 1000),
      model: body.model,
    };
  }

  async send(parts: AnswerPart[], abandoned: Promise<void>): Promise<void> {
    const whole = {
      text: '',
      reasoning: '',
      calls: [] as RequestToolCall[],
      finish: undefined as string | null | undefined,
    };
    let roleless = false;
    for (const part of parts) {
      if (typeof part !== 'object') continue;
      if ('usage' in part) this.#usage = part.usage;
      if ('finish' in part) whole.finish = part.finish;
      if ('roleless' in part) roleless = true;
    }

    for (const part of parts) {
      if (part instanceof Pause) {
        await Promise.race([part.enter(), abandoned]);
        if (this.#response.destroyed) return;
        continue;
      }
      if (typeof part === 'object' && 'page' in part) {
        return void this.#response.writeHead(part.status, { 'content-type': 'text/html' }).end(part.page);
      }
      if (typeof part === 'object' && 'status' in part) {
        if (part.retryAfter) this.#response.setHeader('retry-after', part.retryAfter);
        return sendError(this.#response, part.status, part.error);
      }
      if (typeof part === 'object' && 'cut' in part) {
        await nextTurn(); // Frames written in this turn leave the process at its end.
        this.#response.destroy();
        return;
      }
      if (typeof part === 'object' && 'endWith' in part) return void this.#response.end(part.endWith);
      this.#begin(roleless);
      if (typeof part === 'string') {
        whole.text += part;
        this.#delta({ content: part });
      } else if ('reasoning' in part) {
        whole.reasoning += part.reasoning;
        this.#delta(this.#think(part.reasoning));
      } else if ('call' in part) {
        whole.calls.push(this.#call(whole.calls.length, part.call, part.args, part.id));
      } else if ('delta' in part) {
        this.#delta(part.delta);
      } else if ('frame' in part) {
        this.#frame(part.frame);
      }
    }

    const finish =
      whole.finish === undefined ? (whole.calls.length > 0 ? 'tool_calls' : 'stop') : whole.finish;
    if (!this.#body.stream) {
      const message = {
        role: 'assistant',
        content: whole.text === '' && whole.calls.length > 0 ? null : whole.text,
        ...(whole.reasoning && this.#think(whole.reasoning)),
        ...(whole.calls.length > 0 && { tool_calls: whole.calls }),
      };
      if (this.#events) {
        this.#events.take({
          choices: [{ delta: message, finish_reason: finish }],
          usage: this.#usageRecord(),
        });
        return sendJson(this.#response, 200, this.#events.response);
      }
      return sendJson(this.#response, 200, {
        ...this.#head,
        object: 'chat.completion',
        choices: [{ index: 0, message, finish_reason: finish }],
        usage: this.#usageRecord(),
      });
    }
    this.#begin(roleless);
    this.#delta({}, finish);
    if (this.#body.stream_options?.include_usage) this.#chunk([], { usage: this.#usageRecord() });
    this.#response.end(this.#events ? undefined : 'data: [DONE]\n\n');
  }

  #begin(roleless: boolean): void {
    if (!this.#body.stream || this.#response.headersSent) return;
    this.#response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
    if (!roleless) this.#delta({ role: 'assistant', content: '' });
  }

  /** Sends the arguments in pieces, as providers do, and answers the whole call. */
  #call(
    index: number,
    name: string,
    args: Record<string, unknown> | string,
    id = this.#nextCallId(),
  ): RequestToolCall {
    const text = typeof args === 'string' ? args : JSON.stringify(args);
    const signature = index === 0 ? this.#provider?.sign?.(id) : undefined;
    const start = { index, id, type: 'function', function: { name, arguments: '' } };
    this.#delta({ ...signature, tool_calls: [start] });
    const pieceLength = Math.max(1, Math.ceil(text.length / 3));
    for (let start = 0; start < text.length; start += pieceLength) {
      const piece = text.slice(start, start + pieceLength);
      this.#delta({ tool_calls: [{ index, function: { arguments: piece } }] });
    }
    return { id, type: 'function', function: { name, arguments: text } };
  }

  #delta(delta: Record<string, unknown>, finishReason: string | null = null): void {
    this.#chunk([{ index: 0, delta, finish_reason: finishReason }]);
  }

  #chunk(choices: unknown[], more: Record<string, unknown> = {}): void {
    this.#frame({ ...this.#head, object: 'chat.completion.chunk', choices, ...more });
  }

  #frame(frame: Record<string, unknown>): void {
    if (!this.#body.stream) return;
    for (const event of this.#events?.take(frame) ?? [frame]) {
      this.#response.write(`data: ${JSON.stringify(event)}\n\n`);
    }
  }

  #think(text: string): Record<string, unknown> {
    return this.#provider?.think(text) ?? { reasoning_content: text };
  }

  #usageRecord() {
    const { prompt, completion, total = prompt + completion } = this.#usage;
    return { prompt_tokens: prompt, completion_tokens: completion, total_tokens: total };
  }
}
