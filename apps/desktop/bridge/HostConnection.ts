import type { PageRequests } from '@tovrel/shared/desktop/channels.ts';
import { decodeHostFrame } from '@tovrel/shared/desktop/hostFrames.ts';
import {
  BRIDGE_PATH,
  type HostFrame,
  type PageFrame,
  type PageQuestions,
  RECEIPT_STEP_CHARS,
  type ShellRequests,
} from '@tovrel/shared/desktop/wire.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';

type Requests = PageRequests & ShellRequests;

export type Answerers = {
  [Name in keyof PageQuestions]: (
    ...args: Parameters<PageQuestions[Name]>
  ) => ReturnType<PageQuestions[Name]> | Promise<ReturnType<PageQuestions[Name]>>;
};

const LOST = 'The connection to the desktop host is lost.';

/** The page's one socket to the host: requests leave and pushes arrive in order. */
export class HostConnection {
  readonly #address: string;
  readonly #socket: WebSocket;
  readonly #answerers: Answerers;
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #subscribers = new Map<string, Listeners<[unknown]>>();
  /** What was sent before the socket had opened. */
  #unsent: string[] | undefined = [];
  #lastId = 0;
  #unreceiptedChars = 0;

  constructor(pageId: number, answerers: Answerers) {
    this.#answerers = answerers;
    this.#address = `${BRIDGE_PATH}?page=${pageId}`;
    this.#socket = new WebSocket(this.#address);
    this.#socket.onopen = () => {
      for (const frame of this.#unsent ?? []) this.#socket.send(frame);
      this.#unsent = undefined;
    };
    this.#socket.onmessage = ({ data }: MessageEvent<string>) => {
      this.#receive(decodeHostFrame(data));
      this.#count(data.length);
    };
    this.#socket.onclose = () => {
      // The host cuts off a page that has fallen hopelessly behind; what that knows is no longer true.
      if (!this.#unsent) location.reload();
      for (const { reject } of this.#pending.values()) reject(new Error(LOST));
      this.#pending.clear();
    };
  }

  async request<Channel extends keyof Requests>(
    channel: Channel,
    ...args: Parameters<Requests[Channel]>
  ): Promise<ReturnType<Requests[Channel]>> {
    if (this.#socket.readyState > WebSocket.OPEN) throw new Error(LOST);
    const id = ++this.#lastId;
    const outcome = Promise.withResolvers<unknown>();
    this.#send({ type: 'request', id, channel, args });
    this.#pending.set(id, outcome);
    return (await outcome.promise) as ReturnType<Requests[Channel]>;
  }

  /** Blocks the page until the host has answered. While the page unloads, the message leaves but no answer comes. */
  requestSync<Channel extends keyof Requests>(
    channel: Channel,
    ...args: Parameters<Requests[Channel]>
  ): ReturnType<Requests[Channel]> | undefined {
    const request = new XMLHttpRequest();
    try {
      request.open('POST', this.#address, false);
      request.send(JSON.stringify({ channel, args }));
    } catch {
      // The browser refuses to wait in "beforeunload" and "pagehide", but still delivers a frame of up to 60 kB; of larger
      // ones it loses some when the machine is busy.
      this.#send({ type: 'request', id: ++this.#lastId, channel, args });
      return undefined;
    }
    if (request.status !== 200) throw new Error(request.responseText || LOST);
    return JSON.parse(request.responseText);
  }

  subscribe(channel: string, callback: (payload: unknown) => void): () => void {
    const subscribers =
      this.#subscribers.get(channel) ?? new Listeners<[unknown]>((error) => reportError(error));
    this.#subscribers.set(channel, subscribers);
    // One callback may be subscribed twice, and then each subscription ends by itself.
    return subscribers.add((payload) => callback(payload));
  }

  #send(frame: PageFrame): void {
    if (this.#unsent) this.#unsent.push(JSON.stringify(frame));
    else this.#socket.send(JSON.stringify(frame));
  }

  #receive(frame: HostFrame): void {
    if (frame.type === 'push') {
      this.#subscribers.get(frame.channel)?.notify(frame.payload);
      return;
    }
    if (frame.type === 'question') {
      void this.#reply(frame);
      return;
    }
    const outcome = this.#pending.get(frame.id);
    this.#pending.delete(frame.id);
    if (frame.type === 'answer') outcome?.resolve(frame.value);
    else if (frame.type === 'failure') outcome?.reject(new Error(frame.message));
    else outcome?.resolve(fetch(frame.path).then((response) => response.json()));
  }

  async #reply({ id, name, args }: HostFrame & { type: 'question' }): Promise<void> {
    const answerer = this.#answerers[name] as (...args: unknown[]) => unknown;
    this.#send({ type: 'reply', id, value: await answerer(...args) });
  }

  #count(chars: number): void {
    this.#unreceiptedChars += chars;
    if (this.#unreceiptedChars < RECEIPT_STEP_CHARS) return;
    this.#send({ type: 'receipt', chars: this.#unreceiptedChars });
    this.#unreceiptedChars = 0;
  }
}
