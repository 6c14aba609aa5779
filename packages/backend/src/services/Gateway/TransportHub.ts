import type { UiUpdateAction } from '@tovrel/shared/chatView.ts';
import { type GatewayEvent, type GatewayTransport, SharedFrame } from './GatewayTransport.ts';
import { maskSettingsSecrets } from './methods/secretMask.ts';

/** Carries the settings document, whose credentials no network client sees. */
const SETTINGS_UPDATED = 'settings:updated';

/** Hands every push to all registered transports, in the order of their registration. */
export class TransportHub {
  readonly transports = new Map<string, GatewayTransport>();

  register(transport: GatewayTransport): void {
    this.transports.set(transport.id, transport);
  }

  unregister(transportId: string): void {
    this.transports.delete(transportId);
  }

  send(channel: string, data: unknown): void {
    const payload = channel === SETTINGS_UPDATED ? maskSettingsSecrets(data) : data;
    const frame = new SharedFrame({ type: 'gateway:raw', channel, payload });
    for (const transport of this.transports.values()) transport.send(channel, data, frame);
  }

  emitEvent(event: GatewayEvent): void {
    const frame = new SharedFrame({ type: 'gateway:event', payload: event });
    for (const transport of this.transports.values()) transport.emitEvent(event, frame);
  }

  sendUIUpdate(action: UiUpdateAction): void {
    const frame = new SharedFrame({ type: 'gateway:ui-update', payload: action });
    for (const transport of this.transports.values()) transport.sendUIUpdate(action, frame);
  }
}
