import { randomUUID } from 'node:crypto';
import type { Writable } from 'node:stream';
import type { UiUpdateAction } from '@tovrel/shared/chatView.ts';
import type { GatewayEvent, GatewayTransport, SharedFrame } from './GatewayTransport.ts';
import type { GatewayLogger, GatewaySocket } from './gatewayServer.ts';

/**
 * Unsent text, in bytes, at which a client counts as no longer reading. Its connection is ended: it connects
 * again and catches up by offset, where a longer queue would only cost memory.
 */
export const MAX_CLIENT_BACKLOG_BYTES = 32 * 1024 * 1024;

/** Ends the connection of a client that no longer reads; true when it did. */
export function endStalledClient(socket: GatewaySocket, logger: GatewayLogger): boolean {
  if (socket.bufferedAmount <= MAX_CLIENT_BACKLOG_BYTES) return false;
  logger.warn('[WebSocketClientTransport] A client has stopped reading; its connection ends.');
  socket.terminate();
  return true;
}

export class WebSocketClientTransport implements GatewayTransport {
  readonly id = `ws-${randomUUID()}`;
  readonly type = 'websocket';
  readonly #socket: GatewaySocket;
  readonly #logger: GatewayLogger;
  readonly #stream: Writable | undefined;
  #isGathering = false;

  /** `stream` is the connection below the socket; with it, frames that leave together cost one write. */
  constructor(socket: GatewaySocket, logger: GatewayLogger = console, stream?: Writable) {
    this.#socket = socket;
    this.#logger = logger;
    this.#stream = stream;
  }

  send(_channel: string, _data: unknown, frame: SharedFrame): void {
    this.#safeSend(frame);
  }

  emitEvent(_event: GatewayEvent, frame: SharedFrame): void {
    this.#safeSend(frame);
  }

  sendUIUpdate(_action: UiUpdateAction, frame: SharedFrame): void {
    this.#safeSend(frame);
  }

  #safeSend(frame: SharedFrame): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return;
    if (endStalledClient(this.#socket, this.#logger)) return;
    this.#gatherWrites();
    try {
      this.#socket.send(frame.bytes, { binary: false });
    } catch (error) {
      this.#logger.warn(`[WebSocketClientTransport] Failed to send payload on transport ${this.id}.`, error);
    }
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
