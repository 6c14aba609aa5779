import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { type SecretEraser, secretEraser } from '../services/redaction/secretEraser.ts';
import { abortIfNeeded } from '../util/async/abort.ts';
import { listCredentials } from './listCredentials.ts';
import { type McpServerConfig, textValues } from './mcpConfig.ts';
import { ProcessTransport } from './ProcessTransport.ts';
import { buildServerEnvironment, resolveServerCwd } from './serverEnvironment.ts';

/** A tool of a connected server under the name by which the agent knows it. */
export interface McpTool {
  definition: FunctionTool;
  invoke(args: unknown, signal?: AbortSignal): Promise<unknown>;
}

/** How much of a starting server's last words an error shows. */
const STDERR_TAIL_CHARS = 4000;

/** How long a tool may work without a sign of progress. Builds and scans take minutes, and the user can stop the run. */
const SILENCE_LIMIT_MS = 10 * 60_000;

/** The model reads an answer as text: of a picture it would learn nothing, and each one would fill its context. */
const MAX_BINARY_CHARS = 1000;

/** No model can choose among more tools, and no list that ends has more pages. */
const MAX_TOOLS = 1000;
const MAX_TOOL_PAGES = 100;

const LOGIN_ADVICE =
  'The server asks for a login. Put its token into "headers", or have the browser log in: instead of "url" write "command": "npx" and "args": ["-y", "mcp-remote", URL].';

/** One connection to one MCP server. It is opened once, and whoever opened it closes it. */
export class McpConnection {
  tools: McpTool[] = [];
  /** Called when the connection ends by itself after it was opened, with the cause where one is known. */
  onEnd: ((cause: string | undefined) => void) | undefined;

  readonly #name: string;
  readonly #config: McpServerConfig;
  readonly #client: Client;
  /** Servers repeat the credentials that they are given: in errors, in last words, in answers. */
  readonly #eraser: SecretEraser;
  #transport: Transport | undefined;
  #isClosed = false;
  /** The answer by which a server over HTTP has said that it does not know this session any more. */
  #refusal: Error | undefined;

  constructor(name: string, config: McpServerConfig) {
    this.#name = name;
    this.#config = config;
    this.#eraser = secretEraser(listCredentials(config));
    this.#client = new Client({ name: `korvash-mcp-${name}`, version: '1.0.0' }, { capabilities: {} });
  }

  /** Connects and loads the server's tools; after a failure nothing is left open. */
  async open(): Promise<void> {
    let lastWords = '';
    const listen = (chunk: string) => {
      lastWords = (lastWords + chunk).slice(-STDERR_TAIL_CHARS);
    };
    let stderr: NodeJS.ReadableStream | null = null;
    try {
      this.#transport = createTransport(this.#config);
      if (this.#transport instanceof ProcessTransport) {
        stderr = this.#transport.stderr;
      }
      stderr?.setEncoding('utf8').on('data', listen);
      await this.#client.connect(this.#transport);
      this.tools = await this.#loadTools();
      this.#client.onclose = () => {
        const failure = this.#transport instanceof ProcessTransport ? this.#transport.failure : this.#refusal;
        if (!this.#isClosed) this.onEnd?.(failure?.message);
      };
    } catch (error) {
      await this.close();
      const message = asksForLogin(error) ? `${messageOf(error)}\n${LOGIN_ADVICE}` : messageOf(error);
      const trimmed = lastWords.trim();
      // Without its cause, in which the credentials stand too.
      throw this.#toError(trimmed ? `${message}\n[stderr] ${trimmed}` : message);
    } finally {
      // Unread output would in time bring the server to a halt.
      stderr?.off('data', listen).resume();
    }
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    // Whatever fails here, the connection is gone.
    await this.#client.close().catch(() => undefined);
    await this.#transport?.close().catch(() => undefined);
  }

  async #loadTools(): Promise<McpTool[]> {
    if (!this.#client.getServerCapabilities()?.tools) return [];
    const tools: Tool[] = [];
    const cursors = new Set<string | undefined>();
    let cursor: string | undefined;
    do {
      cursors.add(cursor);
      const page = await this.#client.listTools({ cursor });
      tools.push(...page.tools);
      cursor = page.nextCursor;
      // Some servers end their list with an empty cursor, which would begin it again, and others never.
    } while (cursor && !cursors.has(cursor) && cursors.size < MAX_TOOL_PAGES && tools.length < MAX_TOOLS);
    return tools.slice(0, MAX_TOOLS).map((tool) => this.#toMcpTool(tool));
  }

  #toMcpTool({ name, description, inputSchema }: Tool): McpTool {
    const { $schema, ...schema } = inputSchema;
    return {
      definition: {
        type: 'function',
        function: {
          name: `${this.#name}__${name || 'tool'}`,
          ...(description !== undefined && { description: `[${this.#name}] ${description}` }),
          // Some providers refuse an object without the list of its members.
          parameters: { ...schema, properties: schema.properties ?? {} },
        },
      },
      invoke: async (args, signal) => {
        // What the model sent goes out as it is: the server knows best what to say about it.
        const params = { name, arguments: args as Record<string, unknown> };
        try {
          const options = {
            signal,
            timeout: SILENCE_LIMIT_MS,
            onprogress: () => {},
            resetTimeoutOnProgress: true,
          };
          const result = (await this.#client.callTool(params, undefined, options)) as CallToolResult;
          return this.#eraser.erase(toAnswer(result));
        } catch (error) {
          abortIfNeeded(signal);
          const failure = this.#toError(messageOf(error));
          if (isRefusedSession(error)) {
            this.#refusal = failure;
            await this.#client.close();
          }
          throw failure;
        }
      },
    };
  }

  #toError(message: string): Error {
    return new Error(this.#eraser.erase(message));
  }
}

function asksForLogin(error: unknown): boolean {
  return (error instanceof StreamableHTTPError || error instanceof SseError) && error.code === 401;
}

/** The protocol asks for status 404; most servers answer 400. */
function isRefusedSession(error: unknown): boolean {
  if (!(error instanceof StreamableHTTPError)) return false;
  return error.code === 404 || (error.code === 400 && /session|not initialized/i.test(error.message));
}

function createTransport(config: McpServerConfig): Transport {
  const requestInit = { headers: textValues(config.headers) };
  if (config.serverUrl) return new SSEClientTransport(new URL(config.serverUrl), { requestInit });
  if (config.url) return new StreamableHTTPClientTransport(new URL(config.url), { requestInit });
  return new ProcessTransport({
    command: config.command ?? '',
    args: config.args ?? [],
    env: { ...getDefaultEnvironment(), ...buildServerEnvironment(config) },
    cwd: resolveServerCwd(config.cwd),
  });
}

/** A text for an answer of texts, else its parts. */
function toAnswer({ content, structuredContent, isError }: CallToolResult): unknown {
  const texts = content.flatMap((part) => (part.type === 'text' ? [part.text] : []));
  const answer = texts.length === content.length ? texts.join('\n') : content.map(withoutBinary);
  if (isError) throw new Error(typeof answer === 'string' ? answer : JSON.stringify(answer));
  return content.length === 0 && structuredContent ? structuredContent : answer;
}

function withoutBinary(part: CallToolResult['content'][number]): object {
  const leaveOut = (data: string) =>
    data.length > MAX_BINARY_CHARS ? `[${data.length} characters of base64 left out]` : data;
  if (part.type === 'image' || part.type === 'audio') return { ...part, data: leaveOut(part.data) };
  if (part.type !== 'resource' || !('blob' in part.resource)) return part;
  return { ...part, resource: { ...part.resource, blob: leaveOut(part.resource.blob) } };
}
