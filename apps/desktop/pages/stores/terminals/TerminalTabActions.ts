import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import type { SavedConnections } from '@tovrel/shared/settings/settings.ts';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import {
  newTabConfig,
  savedConnectionTitle,
  serialEntryToTerminalConfig,
  sshEntryToTerminalConfig,
  winrmEntryToTerminalConfig,
} from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import {
  getTerminalConnectionCapabilities,
  KNOWN_TERMINAL_CONNECTION_TYPE_DEFINITIONS,
} from '@tovrel/shared/terminals/terminalConnections.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { makeAutoObservable } from 'mobx';
import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import type { MonitorSessions } from '../monitor/MonitorSessions.ts';
import { log } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { reconcileTabs } from './reconcileTabs.ts';
import type { TabVisibility } from './TabVisibility.ts';
import type { TerminalInventory } from './TerminalInventory.ts';
import type { TerminalTab } from './TerminalTab.ts';

export interface OpenTabOptions {
  /** Make a terminal panel when there is none. On for saved connections, off for local tabs. */
  ensurePanel?: boolean;
  /** False opens a saved connection in the background: in no file or monitor panel, and without the focus. */
  attachToPanel?: boolean;
  /** Start the tab now; otherwise the terminal view that shows it first does. */
  startRuntime?: boolean;
}

interface Collaborators {
  inventory: TerminalInventory;
  visibility: TabVisibility;
  monitor: MonitorSessions;
  layout: LayoutStore;
  savedConnections(): SavedConnections | undefined;
}

/** Opens, reconnects and closes terminal tabs, and keeps the window's inventory true to the host's. */
export class TerminalTabActions {
  readonly #with: Collaborators;
  /** Opened here, and in no list of the host so far. */
  readonly #unlistedIds = new Set<string>();
  /** Closed here, while the host's lists may still name them. */
  readonly #closingIds = new Set<string>();
  #showInOwnWindow?: (tabId: string) => void;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** For a tab that shall be shown, and for which this window has no room. */
  setWindowOpener(open: (tabId: string) => void): void {
    this.#showInOwnWindow = open;
  }

  createLocalTab(targetPanelId?: string | null, options: Omit<OpenTabOptions, 'attachToPanel'> = {}): string {
    const config = newTabConfig('local', KNOWN_TERMINAL_CONNECTION_TYPE_DEFINITIONS.local.defaultTitle);
    return this.#open(config, undefined, targetPanelId, {
      ...options,
      ensurePanel: options.ensurePanel ?? false,
    });
  }

  /** Null when no such entry is saved. */
  createSshTab(entryId: string, targetPanelId?: string | null, options?: OpenTabOptions): string | null {
    const saved = this.#with.savedConnections();
    const entry = saved?.ssh.find(({ id }) => id === entryId);
    if (!saved || !entry) return notFound('SSH', entryId);
    const config = sshEntryToTerminalConfig(entry, { ...saved, title: savedConnectionTitle(entry) });
    return this.#open(config, entryId, targetPanelId, options);
  }

  createWinrmTab(entryId: string, targetPanelId?: string | null, options?: OpenTabOptions): string | null {
    const entry = this.#with.savedConnections()?.winrm.find(({ id }) => id === entryId);
    if (!entry) return notFound('WinRM', entryId);
    const config = winrmEntryToTerminalConfig(entry, { title: savedConnectionTitle(entry) });
    return this.#open(config, entryId, targetPanelId, options);
  }

  createSerialTab(entryId: string, targetPanelId?: string | null, options?: OpenTabOptions): string | null {
    const entry = this.#with.savedConnections()?.serial.find(({ id }) => id === entryId);
    if (!entry) return notFound('Serial', entryId);
    const config = serialEntryToTerminalConfig(entry, { title: savedConnectionTitle(entry) });
    return this.#open(config, entryId, targetPanelId, options);
  }

  /** Has the host start the tab, or attach to it when it runs. Answers null, or why the tab is "exited" now. */
  async startTerminalRuntime({ id, config }: Pick<TerminalTab, 'id' | 'config'>): Promise<string | null> {
    try {
      await korvash.terminal.createTab(config);
      await this.#refresh();
      return null;
    } catch (error) {
      log.error('Failed to start terminal runtime', error);
      this.#unlistedIds.delete(id);
      this.#with.inventory.patch(id, { runtimeState: 'exited' });
      return messageOf(error);
    }
  }

  /** Starts those of the tabs that the host does not know yet, because no view has shown them. */
  startWaitingTabs(ids: readonly string[]): void {
    for (const id of ids) {
      const tab = this.#unlistedIds.has(id) && this.#with.inventory.getTerminalTab(id);
      if (tab) log.inBackground('Starting a tab', this.startTerminalRuntime(tab));
    }
  }

  /** False for a tab that was opened here a moment ago, though a local one already counts as ready. */
  isKnownToHost(id: string): boolean {
    return !this.#unlistedIds.has(id);
  }

  reconcileTerminalTabs({ terminals }: { terminals: readonly DesktopTerminal[] }): void {
    const { inventory, visibility, monitor, layout } = this.#with;
    const idsBefore = inventory.terminalTabs.map(({ id }) => id);
    const listed = terminals.filter(({ id }) => !this.#closingIds.has(id));
    const listedIds = listed.map(({ id }) => id);
    // A restored panel stays although its tabs did not come back.
    if (!inventory.terminalTabsHydrated) {
      layout.pinPanelsAsRestorePlaceholder(layout.getPanelsWithMissingTabBindings('terminal', listedIds));
    }
    for (const { id, monitorIdentity } of listed) {
      this.#unlistedIds.delete(id);
      if (monitorIdentity) monitor.adoptMonitorIdentity(id, monitorIdentity);
    }
    inventory.replace(reconcileTabs(inventory.terminalTabs, listed, this.#unlistedIds));
    visibility.forgetTerminalTabs(idsBefore.filter((id) => !inventory.getTerminalTab(id)));
    layout.syncPanelBindings();
    monitor.syncMonitorSessions();
  }

  /** Only an SSH tab that has exited can be reconnected. */
  async reconnectTerminal(id: string): Promise<boolean> {
    const { inventory } = this.#with;
    const tab = inventory.getTerminalTab(id);
    if (tab?.config.type !== 'ssh' || tab.runtimeState !== 'exited') return false;
    inventory.patch(id, { runtimeState: 'initializing', lastExitCode: undefined });
    try {
      await korvash.terminal.reconnect(id);
      await this.#refresh();
      return true;
    } catch (error) {
      log.error('Failed to reconnect terminal', error);
      await this.#refresh().catch(() => inventory.patch(id, { runtimeState: 'exited' }));
      return false;
    }
  }

  /** Whether closing the tabs would end a process or lose typed text. */
  holdWork(ids: readonly string[]): Promise<boolean> {
    return korvash.terminal.holdWork([...ids]).catch(() => true);
  }

  async closeTab(id: string): Promise<void> {
    const { inventory, visibility, monitor, layout } = this.#with;
    const index = inventory.terminalTabs.findIndex((tab) => tab.id === id);
    if (index === -1) return;
    visibility.showTabsInLayout('terminal', [id]);
    inventory.replace(inventory.terminalTabs.toSpliced(index, 1), index);
    visibility.unsuppressTabs('terminal', [id], { syncLayout: false });
    layout.syncPanelBindings();
    monitor.syncMonitorSessions();
    this.#unlistedIds.delete(id);
    this.#closingIds.add(id);
    // A tab that the host could not end comes back with its next list.
    await korvash.terminal.kill(id).catch(() => {});
    this.#closingIds.delete(id);
  }

  async #refresh(): Promise<void> {
    this.reconcileTerminalTabs(await korvash.terminal.list());
  }

  #open(
    config: TerminalConfig,
    entryId: string | undefined,
    targetPanelId: string | null | undefined,
    { ensurePanel = true, attachToPanel = true, startRuntime = false }: OpenTabOptions = {},
  ): string {
    const { inventory, visibility, layout } = this.#with;
    const { id, type } = config;
    const title = inventory.getUniqueTerminalTitle(config.title);
    const isReadyAtOnce = type === 'local' && !startRuntime && korvash.system.platform !== 'win32';
    const tab: TerminalTab = {
      id,
      title,
      config: { ...config, title },
      capabilities: getTerminalConnectionCapabilities(type),
      connectionRef: { type, ...(entryId && { entryId }) },
      runtimeState: isReadyAtOnce ? 'ready' : 'initializing',
    };
    this.#unlistedIds.add(id);
    inventory.replace([...inventory.terminalTabs, tab]);
    if (attachToPanel) inventory.setActiveTerminal(id);
    visibility.unsuppressTabs('terminal', [id], { syncLayout: false });
    if (!attachToPanel) this.#keepInBackground(id);
    if (startRuntime) log.inBackground('Starting a tab', this.startTerminalRuntime(tab));
    const panelId = attachToPanel ? targetPanelId || this.#terminalPanel(ensurePanel) : null;
    if (panelId) layout.attachTabToPanel('terminal', id, panelId);
    else layout.syncPanelBindings();
    if (!panelId && attachToPanel && ensurePanel) this.#showInOwnWindow?.(id);
    return id;
  }

  #terminalPanel(ensure: boolean): string | null {
    const { layout } = this.#with;
    return ensure ? layout.ensurePrimaryPanelForKind('terminal') : layout.getPrimaryPanelId('terminal');
  }

  /** The panels that the tab stays out of are pinned, so that none of them is removed for being empty. */
  #keepInBackground(id: string): void {
    const { visibility, layout } = this.#with;
    const kinds = visibility
      .getVisibilityLinkedKindsForTab('terminal', id)
      .filter((kind) => kind !== 'terminal');
    visibility.hideTabsFromLayoutKinds(kinds, [id]);
    layout.pinPanelsAsRestorePlaceholder(kinds.flatMap((kind) => layout.getPanelIdsByKind(kind)));
  }
}

function notFound(kind: string, entryId: string): null {
  log.warn(`${kind} entry not found`, entryId);
  return null;
}
