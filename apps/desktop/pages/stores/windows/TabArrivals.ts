import { makeAutoObservable } from 'mobx';
import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import type { PanelKind } from '../../layout/tree/LayoutTree.ts';
import type { ChatStore } from '../chat/ChatStore.ts';
import { distinctIds } from '../distinctIds.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { TabVisibility } from '../terminals/TabVisibility.ts';
import type { TerminalInventory } from '../terminals/TerminalInventory.ts';
import type { WindowingTerminalTabSnapshot } from './terminalTabSnapshots.ts';

interface Collaborators {
  inventory: TerminalInventory;
  chat: ChatStore;
  visibility: TabVisibility;
  layout: LayoutStore;
}

/** How tabs come into this window from elsewhere: from another window, or from the chat history. */
export class TabArrivals {
  readonly #with: Collaborators;
  #lastKnownChatSessionIds: string[];

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    this.#lastKnownChatSessionIds = collaborators.chat.sessions.map(({ id }) => id);
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** Gives each id a record: a chat an empty session, a terminal tab the one of its snapshot. */
  materializeTransferredTabs(
    kind: PanelKind,
    tabIds: readonly string[],
    { terminalTabs = [] }: { terminalTabs?: readonly WindowingTerminalTabSnapshot[] } = {},
  ): string[] {
    const ids = distinctIds(tabIds);
    for (const id of ids) {
      this.ensureTabInventoryEntry(kind, id, { terminalTab: terminalTabs.findLast((tab) => tab.id === id) });
    }
    return ids;
  }

  ensureTabInventoryEntry(
    kind: PanelKind,
    id: string,
    { terminalTab }: { terminalTab?: WindowingTerminalTabSnapshot } = {},
  ): void {
    const { inventory, chat, visibility } = this.#with;
    if (kind === 'chat') chat.ensureSession(id);
    const showsTerminals = visibility.getVisibilityLinkedKindsForTab(kind, id).includes('terminal');
    if (showsTerminals && terminalTab?.id === id) inventory.upsertTransferredTerminalTab(terminalTab);
  }

  /** Asks the host for the titles of arrived chats; tabs of other kinds need nothing. */
  hydrateTransferredTabs(kind: PanelKind, tabIds: readonly string[]): string[] {
    const ids = distinctIds(tabIds);
    for (const id of ids) this.hydrateTransferredTabEntry(kind, id);
    return ids;
  }

  hydrateTransferredTabEntry(kind: PanelKind, id: string): void {
    const { chat } = this.#with;
    if (kind !== 'chat' || chat.getSessionById(id)?.isRead) return;
    chat.ensureSession(id);
    // The host does not know a chat in which nothing was sent; it stays empty.
    chat.hydrateSessionFromBackend(id).catch(() => {});
  }

  /**
   * The tab comes forward at once, where it stands or else in the given panel, and stays when its conversation cannot be
   * loaded.
   */
  async openChatSessionFromHistory(sessionId: string, { panelId }: { panelId?: string } = {}): Promise<void> {
    const { chat, visibility, layout } = this.#with;
    const id = sessionId.trim();
    if (!id) return;
    const openIn = layout.getPanelIdOfTab('chat', id);
    chat.ensureSession(id);
    visibility.unsuppressTabs('chat', [id]);
    const target = panelId ?? layout.ensurePrimaryPanelForKind('chat');
    if (openIn) layout.setPanelActiveTab(openIn, id);
    else if (target) layout.attachTabToPanel('chat', id, target);
    await chat.loadChatHistory(id);
  }

  /** The road by which opened and closed chats reach the panels, and with them the stored layout. */
  handleChatSessionsChanged(sessionIds: readonly string[]): void {
    const { visibility, layout } = this.#with;
    const known = this.#lastKnownChatSessionIds;
    const ids = distinctIds(sessionIds);
    const added = ids.filter((id) => !known.includes(id));
    const removed = known.filter((id) => !ids.includes(id));
    visibility.updateDetachedVisibleTabIds('chat', added, 'add');
    visibility.updateDetachedVisibleTabIds('chat', removed, 'delete');
    this.#lastKnownChatSessionIds = ids;
    layout.syncPanelBindings();
  }
}
