import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { PushChannel } from '@tovrel/shared/gateway/pushes.ts';

/** An agent event as it leaves for the clients. */
export interface GatewayEvent {
  type: 'agent:event';
  sessionId: string;
  payload: AgentEvent;
  id: string;
  timestamp: number;
}

/** What the gateway pushes to network clients. */
export type GatewayPushFrame =
  | { type: 'gateway:raw'; channel: PushChannel; payload: unknown }
  | { type: 'gateway:event'; payload: GatewayEvent }
  | { type: 'gateway:event'; event: 'observability:dashboard'; data: object }
  | { type: 'gateway:ui-update'; payload: UiUpdateAction };

/** A push in its network form, serialised at most once however many clients receive it. */
export class SharedFrame {
  readonly #frame: GatewayPushFrame;
  #bytes: Buffer | undefined;

  constructor(frame: GatewayPushFrame) {
    this.#frame = frame;
  }

  /** The frame's JSON text in UTF-8. */
  get bytes(): Buffer {
    this.#bytes ??= Buffer.from(JSON.stringify(this.#frame));
    return this.#bytes;
  }
}

/** A destination of gateway pushes; it keeps its own failures to itself. */
export interface GatewayTransport {
  readonly id: string;
  readonly type: string;
  send(channel: PushChannel, data: unknown, frame: SharedFrame): void;
  emitEvent(event: GatewayEvent, frame: SharedFrame): void;
  sendUIUpdate(action: UiUpdateAction, frame: SharedFrame): void;
}
