import { logger } from '@tovrel/shared/util/logger.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { settleKeys } from '../shell/kit/settleKeys.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { STORE_OPTIONS } from '../stores/storeOptions.ts';
import { bindTabs, type PanelKind, type PanelTabBinding, unique } from './tree/LayoutTree.ts';
import { bindingOf, shownAmong } from './tree/tabBindings.ts';

const log = logger('Workspace');

/** File and monitor tabs are not: closing one would end the terminal behind it. */
export function isClosableKind(kind: PanelKind): boolean {
  return kind === 'chat' || kind === 'terminal';
}

export interface LayoutMenuRequest {
  panelId: string;
  /** The tab that the menu was opened on; null on the rest of the header. */
  targetTabId: string | null;
  x: number;
  y: number;
}

/** An item that came or went with the connection would put another one under the pointer. */
export type OpenLayoutMenu = LayoutMenuRequest & { readonly offersReconnect: boolean };

/** What the user asks of whole tabs and panels, by whichever button, menu or drop, and the questions that it raises. */
export class WorkspaceActions {
  layoutMenu: OpenLayoutMenu | null = null;
  /** Terminal tabs that the user has closed, while the host still looks whether something would be lost with them. */
  closingIds: readonly string[] = [];
  /** Terminal tabs that wait for the user's word before they are closed, since something would be lost with them. */
  pendingTerminalCloseIds: readonly string[] = [];
  /** Chats that wait for it too, because their agent is at work or something stands in them that was not sent. */
  pendingChatClose: { ids: readonly string[]; areAtWork: boolean; haveText: boolean } | null = null;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  setLayoutMenu(request: LayoutMenuRequest | null): void {
    const tab = this.#store.getTerminalTab(request?.targetTabId);
    const offersReconnect = tab?.config.type === 'ssh' && tab.runtimeState === 'exited';
    this.layoutMenu = request && { ...request, offersReconnect };
  }

  /**
   * A panel's tabs without those that are being closed: the next one is there at once, with the keys and under the pointer,
   * however long the host takes. The last one stays until it is closed, since its panel goes with it.
   */
  getShownTabs(panelId: string): PanelTabBinding {
    const { layout } = this.#store;
    const binding = bindingOf(layout, panelId);
    const staying = binding.tabIds.filter((id) => !this.closingIds.includes(id));
    if (staying.length === 0 || staying.length === binding.tabIds.length) return binding;
    return bindTabs(staying, shownAmong(staying, 'terminal', binding));
  }

  requestCloseTabsByKind(kind: PanelKind, tabIds: readonly string[]): void {
    const { chat, getTerminalTab } = this.#store;
    this.#goOnWith(kind, tabIds[0]);
    if (kind === 'chat') {
      const { isAtWork, belongings } = chat;
      const { hasUnsentText } = belongings;
      const ids = unique(tabIds);
      const held = ids.filter((id) => isAtWork(id) || hasUnsentText(id));
      this.pendingChatClose =
        held.length > 0
          ? { ids: held, areAtWork: held.some(isAtWork), haveText: held.some(hasUnsentText) }
          : null;
      ids.filter((id) => !held.includes(id)).forEach(chat.closeSession);
      this.#goOnWith(kind);
    }
    if (kind !== 'terminal') return;
    const ids = unique(tabIds).filter((id) => getTerminalTab(id));
    if (ids.length > 0) log.inBackground('Closing terminal tabs', this.#askOrClose(ids));
  }

  cancelTerminalClose(): void {
    this.pendingTerminalCloseIds = [];
  }

  async confirmTerminalClose(): Promise<void> {
    const ids = this.pendingTerminalCloseIds;
    this.pendingTerminalCloseIds = [];
    await this.#closeTerminals(ids);
  }

  async #askOrClose(ids: readonly string[]): Promise<void> {
    this.closingIds = [...this.closingIds, ...ids];
    this.#settleKeys();
    const holdWork = await this.#store.holdWork(ids);
    // They may have gone by themselves meanwhile, and others wait for the user's word by now.
    const openIds = ids.filter((id) => this.#store.getTerminalTab(id));
    runInAction(() => {
      this.closingIds = this.closingIds.filter((id) => !ids.includes(id));
      if (holdWork) this.pendingTerminalCloseIds = unique([...this.pendingTerminalCloseIds, ...openIds]);
    });
    if (!holdWork) await this.#closeTerminals(openIds);
  }

  async #closeTerminals(ids: readonly string[]): Promise<void> {
    const closings = ids.map(this.#store.closeTab);
    this.#goOnWith('terminal');
    this.#settleKeys();
    await Promise.all(closings);
  }

  /** No other shell gets the keys of one that has gone by itself. The page has yet to be drawn without it. */
  #settleKeys(): void {
    setTimeout(settleKeys);
  }

  /** The keys stay with the kind: in the tab's panel, or in another one once that has gone with its last tab. */
  #goOnWith(kind: PanelKind, tabId?: string | null): void {
    const { layout } = this.#store;
    const panelIds = layout.getPanelIdsByKind(kind);
    const panelId =
      layout.getPanelIdOfTab(kind, tabId) ??
      panelIds.find((id) => id === layout.focusedPanelId) ??
      panelIds.at(0);
    if (panelId) layout.setFocusedPanel(panelId);
  }

  cancelChatClose(): void {
    this.pendingChatClose = null;
  }

  /** An agent that is not stopped goes on without a tab. */
  confirmChatClose({ stopsWork }: { stopsWork: boolean }): void {
    const { chat } = this.#store;
    for (const id of this.pendingChatClose?.ids ?? []) {
      if (stopsWork) log.inBackground('Stopping an agent', chat.stopWork(id));
      chat.closeSession(id);
    }
    this.pendingChatClose = null;
    this.#goOnWith('chat');
  }

  /** The panel's tabs stay open, and go to another panel of the kind when there is one. */
  requestClosePanel(panelId: string): void {
    log.inBackground('Closing a panel', this.#askAndClosePanel(panelId));
  }

  async #askAndClosePanel(panelId: string): Promise<void> {
    const { layout, canClosePanel, onPanelRemoved } = this.#store;
    const kind = layout.getPanelKindById(panelId);
    if (!kind || !layout.canRemovePanel(panelId) || !(await canClosePanel(kind))) return;
    const shownTabId = layout.getPanelActiveTabId(panelId);
    layout.removePanel(panelId);
    this.#goOnWith(kind, shownTabId);
    onPanelRemoved(kind);
  }
}
