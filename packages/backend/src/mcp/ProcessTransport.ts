import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ErrorCode, type JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { asFiniteNumber } from '@tovrel/shared/util/looseJson.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { spawn } from 'cross-spawn';
import { endFamily, OWN_FAMILY } from '../util/processes/processFamily.ts';

/** How long a server may take to end by itself, and again after it was told to. */
const GRACE_MS = 2000;
/** The longest message that a server may send. */
const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;

export interface ServerProgram {
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string | undefined;
}

/**
 * Speaks with a server over its standard input and output, and ends it with all that it has started: the program that
 * is configured is often only a launcher. The library's own transport ends nothing but that one.
 */
export class ProcessTransport implements Transport {
  readonly stderr = new PassThrough();
  onmessage: Transport['onmessage'];
  onerror: Transport['onerror'];
  onclose: Transport['onclose'];
  /** Why this side gave the server up, when it did. */
  failure: Error | undefined;

  readonly #program: ServerProgram;
  /** The pieces of a message whose line has not ended. Joining them at each new piece would stop the host for seconds. */
  #begun: Buffer[] = [];
  #begunBytes = 0;
  readonly #ended = Promise.withResolvers<void>();
  #child: ChildProcess | undefined;
  #closing: Promise<void> | undefined;

  constructor(program: ServerProgram) {
    this.#program = program;
  }

  async start(): Promise<void> {
    const { command, args, env, cwd } = this.#program;
    const child = spawn(command, args, { env, cwd, ...OWN_FAMILY });
    this.#child = child;
    for (const source of [child, child.stdin, child.stdout])
      source?.on('error', (error) => this.onerror?.(error));
    child.stdout?.on('data', (chunk: Buffer) => this.#receive(chunk));
    child.stderr?.pipe(this.stderr);
    child.on('close', () => {
      this.#child = undefined;
      endFamily(child, 'SIGKILL');
      this.#ended.resolve();
      this.onclose?.();
    });
    await once(child, 'spawn');
  }

  send(message: JSONRPCMessage): Promise<void> {
    return new Promise((resolve, reject) => {
      const stdin = this.#closing ? undefined : this.#child?.stdin;
      if (!stdin) reject(new Error('Not connected'));
      // A write that fails is followed by the server's end, which fails the request with a better reason.
      else stdin.write(serializeMessage(message), () => resolve());
    });
  }

  /** Takes as long as the server takes to end, also for whoever closes it a second time. */
  close(): Promise<void> {
    this.#closing ??= this.#end();
    return this.#closing;
  }

  async #end(): Promise<void> {
    this.#child?.stdin?.end();
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (this.#child) await Promise.race([this.#ended.promise, delay(GRACE_MS, undefined, { ref: false })]);
      if (this.#child) endFamily(this.#child, signal);
    }
  }

  #receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf('\n'); end >= 0; end = chunk.indexOf('\n', start)) {
      this.#keep(chunk.subarray(start, end));
      if (this.failure) return;
      this.#takeMessage();
      start = end + 1;
    }
    this.#keep(chunk.subarray(start));
  }

  #keep(piece: Buffer): void {
    if (this.failure) return;
    this.#begun.push(piece);
    this.#begunBytes += piece.length;
    if (this.#begunBytes <= MAX_MESSAGE_BYTES) return;
    this.failure = new Error(`The server's answer exceeded ${MAX_MESSAGE_BYTES} bytes.`);
    this.#begun = [];
    void this.close();
  }

  #takeMessage(): void {
    const line = Buffer.concat(this.#begun).toString();
    this.#begun = [];
    this.#begunBytes = 0;
    try {
      this.onmessage?.(deserializeMessage(line));
    } catch (error) {
      // Some servers print other lines between their messages.
      this.onerror?.(error as Error);
      const id = answeredRequest(line);
      if (id === undefined) return;
      // Whoever asked would wait for a better answer until the time limit.
      const refusal = { code: ErrorCode.ParseError, message: 'The answer is not a valid message.' };
      this.onmessage?.({ jsonrpc: '2.0', id, error: refusal });
    }
  }
}

/** The request that a line answers, however wrong the answer is. */
function answeredRequest(line: string): number | undefined {
  try {
    const message = asRecord(JSON.parse(line));
    return 'result' in message || 'error' in message ? asFiniteNumber(message.id) : undefined;
  } catch {
    return undefined;
  }
}
