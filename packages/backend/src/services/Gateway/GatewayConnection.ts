import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import type { SharedFrame } from './GatewayTransport.ts';

export interface GatewayRequest {
  /** Absent for a notification, which is never answered. */
  id?: string;
  method: string;
  params: unknown;
}

type TokenName = () => Promise<string | undefined>;

/** What a running request may know of the client behind it, and how it pushes frames of its own to it. */
export class GatewayConnection {
  readonly isSameMachine: boolean;
  /** What the connection's token may call; empty means everything. */
  readonly scopes: readonly string[];
  /** The name of the access token that the client has presented, if any; it costs a hash, so it is asked for. */
  readonly tokenName?: TokenName;
  readonly #send: (frame: object) => void;
  readonly #push: (frame: SharedFrame) => void;
  readonly #closed = new Listeners();
  #isClosed = false;

  constructor(options: {
    isSameMachine: boolean;
    scopes: readonly string[];
    tokenName?: TokenName;
    send: (frame: object) => void;
    push: (frame: SharedFrame) => void;
  }) {
    this.isSameMachine = options.isSameMachine;
    this.scopes = options.scopes;
    this.tokenName = options.tokenName;
    this.#send = options.send;
    this.#push = options.push;
  }

  /** A connection without a socket: it drops what is sent to it. */
  static inert(tokenName?: TokenName): GatewayConnection {
    return new GatewayConnection({
      isSameMachine: false,
      scopes: [],
      tokenName,
      send: () => {},
      push: () => {},
    });
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  send(frame: object): void {
    if (!this.#isClosed) this.#send(frame);
  }

  /** Sends what the client has subscribed to; like every push, it ends a client that has stopped reading. */
  push(frame: SharedFrame): void {
    if (!this.#isClosed) this.#push(frame);
  }

  /** Calls the listener once the connection has closed, at once when it has already. */
  onClose(listener: () => void): void {
    if (this.#isClosed) listener();
    else this.#closed.add(listener);
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#closed.notify();
  }
}

/** Runs one gateway method for a connection; it answers the result and never writes the response itself. */
export type RequestExecutor = (request: GatewayRequest, connection: GatewayConnection) => Promise<unknown>;
