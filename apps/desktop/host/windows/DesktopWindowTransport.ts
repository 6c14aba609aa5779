import type { GatewayTransport } from '@tovrel/backend/services/Gateway/GatewayTransport.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { PushChannel, Pushes } from '@tovrel/shared/gateway/pushes.ts';
import type { ShellPage } from '../shell/DesktopShell.ts';
import { type MachineNames, nameMachines } from './nameMachines.ts';
import { MAX_BACKLOG_CHARS, type RelayShell, TerminalOutputRelay } from './TerminalOutputRelay.ts';

/** Hands the gateway's pushes to every window, the settings with their secrets readable. */
export class DesktopWindowTransport implements GatewayTransport {
  readonly id = 'desktop-main';
  readonly type = 'desktop';
  readonly #shell: RelayShell;
  readonly #terminals: MachineNames;
  readonly #output: TerminalOutputRelay;
  /** For each page that is behind: the list of tabs that it gets once it has caught up. */
  readonly #heldTabs = new WeakMap<ShellPage, Pushes['terminal:tabs']>();

  constructor(shell: RelayShell, terminals: MachineNames, scrollback: () => number) {
    this.#shell = shell;
    this.#terminals = terminals;
    this.#output = new TerminalOutputRelay(shell, scrollback);
  }

  send(channel: PushChannel, data: Pushes[PushChannel]): void {
    if (channel === 'terminal:data') {
      this.#output.take(data as Pushes['terminal:data']);
      return;
    }
    if (channel === 'terminal:tabs') {
      this.#sendTabs(nameMachines(this.#terminals, (data as Pushes['terminal:tabs']).terminals));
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

  /** Hundreds of restored tabs change faster than a page can take in their lists, of which only the last one counts. */
  #sendTabs(tabs: Pushes['terminal:tabs']): void {
    const readers: ShellPage[] = [];
    for (const { page } of this.#shell.windows()) {
      if (this.#heldTabs.has(page)) this.#heldTabs.set(page, tabs);
      else if (page.backlog > MAX_BACKLOG_CHARS) this.#holdTabs(page, tabs);
      else readers.push(page);
    }
    this.#shell.broadcast('terminal:tabs', tabs, readers);
  }

  #holdTabs(page: ShellPage, tabs: Pushes['terminal:tabs']): void {
    this.#heldTabs.set(page, tabs);
    const stopWaiting = page.drained.add(() => {
      if (page.backlog > MAX_BACKLOG_CHARS / 2) return;
      stopWaiting();
      page.send('terminal:tabs', this.#heldTabs.get(page)!);
      this.#heldTabs.delete(page);
    });
  }
}
