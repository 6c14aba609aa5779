import { randomUUID } from 'node:crypto';
import type { Writable } from 'node:stream';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { GatewayEvent, GatewayTransport, SharedFrame } from '../GatewayTransport.ts';
import type { GatewayLogger, GatewaySocket } from './gatewayServer.ts';

/**
 * Unsent bytes at which a client counts as no longer reading. Its connection is ended: it connects again and catches
 * up by offset, where a longer queue would only cost memory. Answers have a limit of their own, because one alone may
 * hold a file of 32 MiB, and what is pushed meanwhile must not end the download.
 */
const MAX_PUSH_BACKLOG_BYTES = 32 * 1024 * 1024;
const MAX_ANSWER_BACKLOG_BYTES = 256 * 1024 * 1024;

/** Writes to one WebSocket client: what the gateway pushes to everybody, and the answers to its own requests. */
export class WebSocketClientTransport implements GatewayTransport {
  readonly id = `ws-${randomUUID()}`;
  readonly type = 'websocket';
  readonly #socket: GatewaySocket;
  readonly #logger: GatewayLogger;
  readonly #stream: Writable | undefined;
  #isGathering = false;
  #unsentAnswerBytes = 0;
  /** One push may be larger than the limit by itself, as a conversation with photographs is; it counts as none. */
  #largestUnsentPush = 0;

  /** `stream` is the connection below the socket; with it, frames that leave together cost one write. */
  constructor(socket: GatewaySocket, logger: GatewayLogger = console, stream?: Writable) {
    this.#socket = socket;
    this.#logger = logger;
    this.#stream = stream;
  }

  send(_channel: string, _data: unknown, frame: SharedFrame): void {
    this.push(frame);
  }

  emitEvent(_event: GatewayEvent, frame: SharedFrame): void {
    this.push(frame);
  }

  sendUIUpdate(_action: UiUpdateAction, frame: SharedFrame): void {
    this.push(frame);
  }

  /** Sends a frame to this client alone; fails when the frame has no JSON form. */
  answer(frame: object): void {
    const bytes = Buffer.from(JSON.stringify(frame));
    if (this.#isGone(this.#unsentAnswerBytes, MAX_ANSWER_BACKLOG_BYTES)) return;
    this.#unsentAnswerBytes += bytes.length;
    this.#socket.send(bytes, { binary: false }, () => {
      this.#unsentAnswerBytes -= bytes.length;
    });
  }

  push(frame: SharedFrame): void {
    const unsentPushBytes = this.#socket.bufferedAmount - this.#unsentAnswerBytes;
    if (unsentPushBytes === 0) this.#largestUnsentPush = 0;
    if (this.#isGone(unsentPushBytes, MAX_PUSH_BACKLOG_BYTES + this.#largestUnsentPush)) return;
    this.#gatherWrites();
    try {
      this.#largestUnsentPush = Math.max(this.#largestUnsentPush, frame.bytes.length);
      this.#socket.send(frame.bytes, { binary: false });
    } catch (error) {
      this.#logger.warn(`[WebSocketClientTransport] Failed to send payload on transport ${this.id}.`, error);
    }
  }

  /** Whether nobody reads any more what is sent; the connection of a client that has stopped reading ends here. */
  #isGone(unsentBytes: number, limit: number): boolean {
    if (this.#socket.readyState !== this.#socket.OPEN) return true;
    if (unsentBytes <= limit) return false;
    this.#logger.warn('[WebSocketClientTransport] A client has stopped reading; its connection ends.');
    this.#socket.terminate();
    return true;
  }

  /** Many conversations stream at once: handing each frame to the system alone would be most of the work. */
  #gatherWrites(): void {
    if (!this.#stream || this.#isGathering) return;
    this.#isGathering = true;
    this.#stream.cork();
    setImmediate(() => {
      this.#isGathering = false;
      this.#stream?.uncork();
    });
  }
}
