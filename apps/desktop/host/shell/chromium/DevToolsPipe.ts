import type { Readable, Writable } from 'node:stream';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';

interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

interface Call {
  method: string;
  sessionId: string | undefined;
  outcome: PromiseWithResolvers<unknown>;
}

/** The browser's DevTools protocol over the pipe that only its parent holds: JSON texts, each ended by a zero byte. */
export class DevToolsPipe {
  readonly #output: Writable;
  readonly #calls = new Map<number, Call>();
  readonly #events = new Listeners<[Message]>();
  #lastId = 0;
  #isClosed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    let unfinished = '';
    input.setEncoding('utf8').on('data', (text: string) => {
      const messages = (unfinished + text).split('\0');
      unfinished = messages.pop()!;
      for (const message of messages) this.#receive(JSON.parse(message));
    });
    // A broken pipe closes, and that says all.
    for (const stream of [input, output]) stream.on('error', () => {});
    input.once('close', () => {
      this.#isClosed = true;
      this.#abandon(() => true, 'the browser has ended');
    });
    this.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) =>
      this.#abandon((call) => call.sessionId === sessionId, 'the window has closed'),
    );
  }

  /** Without a session the browser itself is asked. */
  call<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (this.#isClosed) return Promise.reject(new Error(`${method} failed: the browser has ended.`));
    const id = ++this.#lastId;
    const outcome = Promise.withResolvers<unknown>();
    this.#calls.set(id, { method, sessionId, outcome });
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return outcome.promise as Promise<Result>;
  }

  /** Answers a function that removes the listener. */
  on<Params>(method: string, listener: (params: Params) => void, sessionId?: string): () => void {
    return this.#events.add((event) => {
      if (event.method === method && event.sessionId === sessionId) listener(event.params as Params);
    });
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      this.#events.notify(message);
      return;
    }
    const call = this.#calls.get(message.id);
    this.#calls.delete(message.id);
    if (message.error) call?.outcome.reject(new Error(`${call.method} failed: ${message.error.message}`));
    else call?.outcome.resolve(message.result);
  }

  #abandon(isLost: (call: Call) => boolean, reason: string): void {
    for (const [id, call] of this.#calls) {
      if (!isLost(call)) continue;
      this.#calls.delete(id);
      call.outcome.reject(new Error(`${call.method} failed: ${reason}.`));
    }
  }
}
