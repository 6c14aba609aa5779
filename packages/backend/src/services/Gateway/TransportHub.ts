/*
 * Fans each gateway push out to the registered transports. One SharedFrame is built per push and
 * handed to them all, so its JSON is made on the first read of the bytes and then reused.
 */
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { PushChannel } from '@tovrel/shared/gateway/pushes.ts';
import { type GatewayEvent, type GatewayTransport, SharedFrame } from './GatewayTransport.ts';
import { maskSettingsSecrets } from './methods/secretMask.ts';

/** Hands every push to all registered transports, in the order of their registration. */
export class TransportHub {
  readonly transports = new Map<string, GatewayTransport>();

  register(transport: GatewayTransport): void {
    // A known id replaces its transport but keeps the old place in the order.
    this.transports.set(transport.id, transport);
  }

  unregister(transportId: string): void {
    this.transports.delete(transportId);
  }

  send(channel: PushChannel, data: unknown): void {
    // No network client sees the credentials of the settings document.
    const payload = channel === 'settings:updated' ? maskSettingsSecrets(data) : data;
    const frame = new SharedFrame({ type: 'gateway:raw', channel, payload });
    // `data` is still unmasked here; whatever goes over a network must come from `frame`.
    for (const transport of this.transports.values()) transport.send(channel, data, frame);
  }

  emitEvent(event: GatewayEvent): void {
    const frame = new SharedFrame({ type: 'gateway:event', payload: event });
    // Nothing is caught, so a transport that throws would keep the event from those after it.
    for (const transport of this.transports.values()) transport.emitEvent(event, frame);
  }

  sendUIUpdate(action: UiUpdateAction): void {
    const frame = new SharedFrame({ type: 'gateway:ui-update', payload: action });
    for (const transport of this.transports.values()) transport.sendUIUpdate(action, frame);
  }
}
