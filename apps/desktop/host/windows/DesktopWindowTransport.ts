import type { GatewayTransport } from '@tovrel/backend/services/Gateway/GatewayTransport.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { PushChannel, Pushes } from '@tovrel/shared/gateway/pushes.ts';
import { type RelayShell, TerminalOutputRelay } from './TerminalOutputRelay.ts';

/** Hands the gateway's pushes to every window, the settings with their secrets readable. */
export class DesktopWindowTransport implements GatewayTransport {
  readonly id = 'desktop-main';
  readonly type = 'desktop';
  readonly #shell: RelayShell;
  readonly #output: TerminalOutputRelay;

  constructor(shell: RelayShell) {
    this.#shell = shell;
    this.#output = new TerminalOutputRelay(shell);
  }

  send(channel: PushChannel, data: Pushes[PushChannel]): void {
    if (channel === 'terminal:data') {
      this.#output.take(data as Pushes['terminal:data']);
      return;
    }
    if (channel === 'terminal:exit') this.#output.flush((data as Pushes['terminal:exit']).terminalId);
    this.#shell.broadcast<PushChannel>(channel, data);
  }

  /** No page can subscribe to the agent's events; all it needs of them comes as updates of the chat view. */
  emitEvent(): void {}

  sendUIUpdate(action: UiUpdateAction): void {
    this.#shell.broadcast('agent:ui-update', action);
  }
}
