import type { PagePushChannel, PagePushes } from '@tovrel/shared/desktop/channels.ts';
import { encodeHostFrame } from '@tovrel/shared/desktop/hostFrames.ts';
import type { HostFrame, PageFrame, PageQuestions } from '@tovrel/shared/desktop/wire.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { WebSocket } from 'ws';
import type { ShellPage } from '../DesktopShell.ts';

const log = logger('Main');

/** A page that leaves this much unread is cut off; it loads anew when it runs again. */
const MAX_UNSENT_BYTES = 128 * 1024 * 1024;

/** Answers that can be tens of megabytes, and that nothing needs in order with the pushes. */
const BULK_CHANNELS: ReadonlySet<string> = new Set(['filesystem:readFileBase64', 'filesystem:list']);

export interface PageHost {
  answer(page: ChromiumPage, channel: string, args: unknown[]): unknown;
  offerDownload(json: string): string;
}

/** The host's end of one window's bridge. Every load of the page brings a socket of its own. */
export class ChromiumPage implements ShellPage {
  readonly id: number;
  readonly destroyed = new Listeners();
  readonly drained = new Listeners();
  readonly #loaded = Promise.withResolvers<void>();
  readonly loaded = this.#loaded.promise;
  readonly #host: PageHost;
  readonly #questions = new Map<number, (reply: unknown) => void>();
  #socket: WebSocket | undefined;
  #disconnected = Promise.resolve();
  #backlog = 0;
  #lastQuestionId = 0;
  #isDestroyed = false;

  constructor(id: number, host: PageHost) {
    this.id = id;
    this.#host = host;
  }

  get backlog(): number {
    return this.#backlog;
  }

  /** Resolves when everything that the page has sent has been handled and no more can come. */
  get disconnected(): Promise<void> {
    return this.#disconnected;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  markLoaded(): void {
    this.#loaded.resolve();
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#socket?.terminate();
    this.destroyed.notify();
  }

  connect(socket: WebSocket): void {
    this.#use(socket);
    socket.on('message', (data) =>
      log.attempt('Reading a page', undefined, () => this.#receive(socket, JSON.parse(String(data)))),
    );
    socket.on('error', (error) => log.warn('The connection of a page failed:', error));
    this.#disconnected = new Promise((resolve) => {
      socket.once('close', () => {
        if (this.#socket === socket) this.#use(undefined);
        resolve();
      });
    });
    this.markLoaded();
  }

  send<Channel extends PagePushChannel>(channel: Channel, payload: PagePushes[Channel]): void {
    this.write(encodeHostFrame({ type: 'push', channel, payload }));
  }

  write(frame: string, socket = this.#socket): void {
    // An answer is for the load of the page that asked.
    if (!socket || socket !== this.#socket) return;
    if (socket.bufferedAmount > MAX_UNSENT_BYTES) {
      socket.terminate();
      return;
    }
    this.#backlog += frame.length;
    socket.send(frame);
  }

  /** Answers null when the page goes away first. */
  ask<Name extends keyof PageQuestions>(
    name: Name,
    ...args: Parameters<PageQuestions[Name]>
  ): Promise<ReturnType<PageQuestions[Name]> | null> {
    if (!this.#socket) return Promise.resolve(null);
    const id = ++this.#lastQuestionId;
    this.write(encodeHostFrame({ type: 'question', id, name, args }));
    return new Promise((resolve) => this.#questions.set(id, resolve as (reply: unknown) => void));
  }

  #use(socket: WebSocket | undefined): void {
    this.#socket = socket;
    this.#backlog = 0;
    for (const reply of this.#questions.values()) reply(null);
    this.#questions.clear();
    this.drained.notify();
  }

  #receive(socket: WebSocket, frame: PageFrame): void {
    if (frame.type === 'request') {
      this.#serve(socket, frame);
    } else if (socket !== this.#socket) {
      // Of a load that has been replaced, only its last requests still count.
    } else if (frame.type === 'reply') {
      this.#questions.get(frame.id)?.(frame.value);
      this.#questions.delete(frame.id);
    } else {
      this.#backlog -= frame.chars;
      this.drained.notify();
    }
  }

  /** A handler that does not wait is answered without a wait, so no push gets between what it read and its answer. */
  #serve(socket: WebSocket, { id, channel, args }: PageFrame & { type: 'request' }): void {
    const fail = (error: unknown) =>
      this.write(encodeHostFrame({ type: 'failure', id, message: messageOf(error) }), socket);
    const succeed = (value: unknown) => {
      const frame: HostFrame = BULK_CHANNELS.has(channel)
        ? { type: 'download', id, path: this.#host.offerDownload(JSON.stringify(value)) }
        : { type: 'answer', id, value };
      this.write(encodeHostFrame(frame), socket);
    };
    try {
      const outcome = this.#host.answer(this, channel, args);
      if (outcome instanceof Promise) outcome.then(succeed).catch(fail);
      else succeed(outcome);
    } catch (error) {
      fail(error);
    }
  }
}
