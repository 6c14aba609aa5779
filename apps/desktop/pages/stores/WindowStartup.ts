import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import type { LayoutSettings } from '@tovrel/shared/settings/settings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { compareShallow, makeAutoObservable, reaction, runInAction, when } from 'mobx';
import { toastStore } from '../shell/state/toastStore.ts';
import { announceQuestions } from './chat/announceQuestions.ts';
import { listShownChats, readShownChats } from './chat/readShownChats.ts';
import { distinctIds } from './distinctIds.ts';
import { followHost, loadInBackground } from './followHost.ts';
import type { StoreAreas } from './StoreAreas.ts';
import { log } from './storeLog.ts';
import { STORE_OPTIONS } from './storeOptions.ts';
import { type DetachedWindowState, readDetachedWindowState } from './windows/detachedWindowState.ts';
import {
  collectPersistedChatInventoryState,
  isFirstLaunchDefaultLayout,
  listStoredPanels,
  withHandedTree,
} from './windows/storedLayout.ts';
import type { WindowingTerminalTabSnapshot } from './windows/terminalTabSnapshots.ts';
import type { WindowContext } from './windows/windowContext.ts';

/** Brings a window from an empty store to the state of the host. */
export class WindowStartup {
  /** Settings, tabs and the chats that are shown are in place, or the start has failed. Never set when the host itself could not start. */
  isBootstrapped = false;
  historyMigrationState: HistoryMigrationState | null = null;
  readonly #context: WindowContext;
  readonly #areas: StoreAreas;
  #started?: Promise<void>;
  #followsHost = false;

  constructor(context: WindowContext, areas: StoreAreas) {
    this.#context = context;
    this.#areas = areas;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** Resolves when chats and tabs are back, and never fails. Every call joins the first one. */
  bootstrap(): Promise<void> {
    this.#started ??= this.#start().catch((error: unknown) => runInAction(() => this.#startBare(error)));
    return this.#started;
  }

  setHistoryMigrationState(state: HistoryMigrationState): void {
    this.historyMigrationState = state;
  }

  async #start(): Promise<void> {
    const { copy, appearance, chat, editor, layout, visibility } = this.#areas;
    appearance.follow();
    korvash.historyMigration.onStateChanged(this.setHistoryMigrationState);
    this.setHistoryMigrationState(await korvash.historyMigration.getState());
    this.setHistoryMigrationState(await korvash.historyMigration.waitUntilSettled());
    if (this.historyMigrationState?.status === 'error') return;

    // Before the list, so that nothing falls between the two that is typed while the window opens.
    korvash.chats.onChanged(chat.belongings.follow);
    const { role, detachedStateToken } = this.#context;
    const [settings, customThemes, openChats, unsavedTexts] = await Promise.all([
      copy.fetchCombinedSettings(),
      korvash.themes.getCustom(),
      korvash.chats.list(),
      role === 'main' ? korvash.unsavedTexts.take() : [],
    ]);
    const handed =
      role === 'detached' && detachedStateToken ? readDetachedWindowState(detachedStateToken) : null;
    const storedLayout = withHandedTree(settings.layout, handed?.layoutTree);
    const { tabIds: placedIds, preferredActiveTabId } = collectPersistedChatInventoryState(storedLayout);
    // Like terminals, chats that stood in other windows at the last end come back in the main one.
    const chatIds = distinctIds([...placedIds, ...(role === 'main' ? Object.keys(openChats) : [])]);
    runInAction(() => {
      appearance.setCustomThemes(customThemes);
      copy.install({ ...settings, layout: storedLayout });
      if (handed) this.#showHandedTabs(storedLayout);
      chat.belongings.install(openChats);
      chat.hydrateSessionInventoryFromLayout(chatIds, preferredActiveTabId);
      layout.bootstrap();
      if (handed) editor.fileEditor.restoreSnapshot(handed.fileEditorSnapshot);
      else editor.recovery.restore(unsavedTexts);
      editor.recovery.follow();
    });

    // Subscribed before anything is listed, so that no change falls between a listing and the pushes.
    this.#followHost();
    await Promise.all([
      this.#restoreTerminals(storedLayout, handed),
      chat.hydrateSessionsFromBackend(chatIds, preferredActiveTabId),
      korvash.filesystem
        .listTransfers({ includeCompleted: true })
        .then(this.#areas.transfers.applyFileTransferTasks),
    ]);
    await when(() => listShownChats(this.#areas).every(({ isRead }) => isRead));
    runInAction(() => {
      this.isBootstrapped = true;
    });
    reaction(
      () => visibility.getOwnedTabIds('chat'),
      (ids) => log.inBackground('Reporting the shown chats', korvash.chats.show(ids)),
      { equals: compareShallow, fireImmediately: true },
    );
    performance.mark('store-ready');
    log.inBackground(
      'Starting the restored tabs',
      korvash.terminal.startWaiting(layout.getShownTabIds('terminal')),
    );
    loadInBackground(this.#areas);
  }

  async #restoreTerminals(storedLayout: LayoutSettings, handed: DetachedWindowState | null): Promise<void> {
    const { inventory, tabs, arrivals } = this.#areas;
    const terminalTabs = handed?.terminalTabs ?? [];
    const terminals = withPlaceholders((await korvash.terminal.list()).terminals, terminalTabs);
    runInAction(() => {
      if (terminals.length === 0) {
        if (inventory.terminalTabs.length > 0) return;
        tabs.createLocalTab(null, {
          ensurePanel: this.#context.role === 'main' && isFirstLaunchDefaultLayout(storedLayout),
        });
        return;
      }
      const ids = terminalTabs.map(({ id }) => id);
      arrivals.materializeTransferredTabs('terminal', ids, { terminalTabs });
      // Only now is it known which of the handed tabs have files and a monitor.
      if (handed) this.#showHandedTabs(storedLayout);
      this.#keepShownTerminalActive();
      tabs.reconcileTerminalTabs({ terminals });
    });
  }

  /** A panel that opens now begins with the tab in which the user was working, not with the host's first. */
  #keepShownTerminalActive(): void {
    const { layout, inventory } = this.#areas;
    const panelIds = layout.getPanelIdsByKind('terminal');
    const panelId = panelIds.find((id) => id === layout.focusedPanelId) ?? panelIds.at(0);
    const tabId = panelId && layout.getPanelActiveTabId(panelId);
    if (tabId) inventory.setActiveTerminal(tabId);
  }

  #showHandedTabs(storedLayout: LayoutSettings): void {
    for (const { kind, tabIds } of listStoredPanels(storedLayout)) {
      this.#areas.visibility.updateDetachedVisibleTabIds(kind, tabIds, 'add');
    }
  }

  /** After a failure the window still gets a shell to work in. */
  #startBare(error: unknown): void {
    const { chat, i18n, inventory, tabs } = this.#areas;
    log.error('Failed to bootstrap settings', error);
    const barrier = this.historyMigrationState;
    if (barrier?.blocking) {
      const failed = { status: 'error', phase: 'error', ready: false, active: false } as const;
      this.historyMigrationState = { ...barrier, ...failed, error: messageOf(error) };
    } else {
      const title = i18n.t.common.startFailed;
      toastStore.push({ kind: 'danger', title, message: messageOf(error), duration: 0 });
    }
    this.isBootstrapped = true;
    chat.hydrateSessionInventoryFromLayout([]);
    this.#followHost();
    if (inventory.terminalTabs.length === 0) tabs.createLocalTab(null, { ensurePanel: true });
    loadInBackground(this.#areas);
  }

  #followHost(): void {
    if (this.#followsHost) return;
    followHost(this.#areas);
    announceQuestions(this.#areas);
    readShownChats(this.#areas);
    this.#followsHost = true;
  }
}

/** A handed tab that the host does not list stands in the list until the host's next one. */
function withPlaceholders(
  listed: readonly DesktopTerminal[],
  handed: readonly WindowingTerminalTabSnapshot[],
): DesktopTerminal[] {
  const entries = new Map(listed.map((entry) => [entry.id, entry]));
  for (const { id, title, config, runtimeState = 'initializing', lastExitCode } of handed) {
    const { type, cols, rows } = config;
    if (!entries.has(id)) entries.set(id, { id, title, type, cols, rows, runtimeState, lastExitCode });
  }
  return [...entries.values()];
}
