import { makeAutoObservable, observable } from 'mobx';
import type { LayoutStore } from '../../layout/store/LayoutStore.ts';
import { type PanelKind, supportsTabs, type TabKind } from '../../layout/tree/LayoutTree.ts';
import type { ChatStore } from '../chat/ChatStore.ts';
import { distinctIds } from '../distinctIds.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { TerminalInventory } from './TerminalInventory.ts';

export type TabIdsByKind = Record<TabKind, string[]>;

interface Collaborators {
  inventory: TerminalInventory;
  chat: ChatStore;
  layout: LayoutStore;
  isDetachedWindow: boolean;
  /** Tabs have left this window or come back to it. */
  onOwnershipChanged(): void;
}

/** Which of the tabs that a window holds it may show, for each kind of panel. */
export class TabVisibility {
  /** Tabs that another window shows now. */
  readonly #suppressedTabIdsByKind = emptySets();
  /** Tabs of this window that stay out of a kind's panels, such as a connection opened in the background. */
  readonly #layoutHiddenTabIdsByKind = emptySets();
  /** A detached window shows only what was handed to it or opened in it. */
  readonly #detachedVisibleTabIdsByKind: Record<TabKind, Set<string>> | null;
  readonly #with: Collaborators;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    this.#detachedVisibleTabIdsByKind = collaborators.isDetachedWindow ? emptySets() : null;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** The kinds in which a tab of this kind appears and disappears together. */
  getVisibilityLinkedKindsForTab(kind: PanelKind, tabId: string): TabKind[] {
    if (!supportsTabs(kind)) return [];
    if (kind === 'filesystem' || kind === 'monitor') return ['terminal', kind];
    if (kind !== 'terminal') return [kind];
    const capabilities = this.#with.inventory.getTerminalTab(tabId)?.capabilities;
    const kinds: TabKind[] = ['terminal'];
    if (capabilities?.supportsFilesystem) kinds.push('filesystem');
    if (capabilities?.supportsMonitor) kinds.push('monitor');
    return kinds;
  }

  /** The tabs that this window may show as this kind, in the inventory's order. */
  getOwnedTabIds(kind: PanelKind): string[] {
    if (!supportsTabs(kind)) return [];
    const suppressed = this.#suppressedTabIdsByKind[kind];
    const visible = this.#detachedVisibleTabIdsByKind?.[kind];
    const ids = this.#inventoryOf(kind).map(({ id }) => id);
    return ids.filter((id) => !suppressed.has(id) && (visible?.has(id) ?? true));
  }

  getLayoutBindableTabIds(kind: PanelKind): string[] {
    if (!supportsTabs(kind)) return [];
    return this.getOwnedTabIds(kind).filter((id) => !this.#layoutHiddenTabIdsByKind[kind].has(id));
  }

  /** The tabs that stand in this window's panels. */
  collectAssignedTabsByKind(): TabIdsByKind {
    const { layout } = this.#with;
    return byKind((kind) =>
      distinctIds(layout.getPanelIdsByKind(kind).flatMap((id) => layout.getPanelTabIds(id))),
    );
  }

  isSuppressed(kind: TabKind, tabId: string): boolean {
    return this.#suppressedTabIdsByKind[kind].has(tabId);
  }

  /** @public */
  hideTabsFromLayout(kind: PanelKind, tabIds: readonly string[]): void {
    this.#changeLinked(this.#layoutHiddenTabIdsByKind, kind, tabIds, 'add');
  }

  hideTabsFromLayoutKinds(kinds: readonly TabKind[], tabIds: readonly string[]): void {
    for (const kind of kinds) changeSet(this.#layoutHiddenTabIdsByKind[kind], distinctIds(tabIds), 'add');
  }

  showTabsInLayout(kind: PanelKind, tabIds: readonly string[]): void {
    this.#changeLinked(this.#layoutHiddenTabIdsByKind, kind, tabIds, 'delete');
  }

  /** For tabs that are closed: their marks would stay for as long as the window is open. */
  forgetTerminalTabs(tabIds: readonly string[]): void {
    for (const sets of [this.#suppressedTabIdsByKind, this.#layoutHiddenTabIdsByKind]) {
      for (const kind of ['terminal', 'filesystem', 'monitor'] as const)
        changeSet(sets[kind], tabIds, 'delete');
    }
  }

  /** True when anything changed, which it never does in the main window. */
  updateDetachedVisibleTabIds(kind: PanelKind, tabIds: readonly string[], mode: 'add' | 'delete'): boolean {
    const visible = this.#detachedVisibleTabIdsByKind;
    return visible !== null && this.#changeLinked(visible, kind, tabIds, mode);
  }

  /** The tabs have gone to another window: they leave this one kind here, but all linked kinds of a detached window. */
  suppressTabs(kind: PanelKind, tabIds: readonly string[], { syncLayout = true } = {}): void {
    this.#setSuppressed(true, kind, tabIds, syncLayout);
  }

  unsuppressTabs(kind: PanelKind, tabIds: readonly string[], { syncLayout = true } = {}): void {
    this.#setSuppressed(false, kind, tabIds, syncLayout);
  }

  #setSuppressed(suppressed: boolean, kind: PanelKind, tabIds: readonly string[], syncLayout: boolean): void {
    if (!supportsTabs(kind)) return;
    const ids = distinctIds(tabIds);
    const marksChanged = changeSet(this.#suppressedTabIdsByKind[kind], ids, suppressed ? 'add' : 'delete');
    const visibleChanged = this.updateDetachedVisibleTabIds(kind, ids, suppressed ? 'delete' : 'add');
    if (!marksChanged && !visibleChanged) return;
    if (syncLayout) this.#with.layout.syncPanelBindings();
    this.#with.onOwnershipChanged();
  }

  #changeLinked(
    sets: Record<TabKind, Set<string>>,
    kind: PanelKind,
    tabIds: readonly string[],
    mode: 'add' | 'delete',
  ): boolean {
    const changes = distinctIds(tabIds).flatMap((id) =>
      this.getVisibilityLinkedKindsForTab(kind, id).map((linked) => changeSet(sets[linked], [id], mode)),
    );
    return changes.includes(true);
  }

  #inventoryOf(kind: TabKind): readonly { id: string }[] {
    const { inventory, chat } = this.#with;
    switch (kind) {
      case 'chat':
        return chat.sessions;
      case 'terminal':
        return inventory.terminalTabs;
      case 'filesystem':
        return inventory.fileSystemTabs;
      case 'monitor':
        return inventory.monitorTabs;
    }
  }
}

function byKind<Value>(make: (kind: TabKind) => Value): Record<TabKind, Value> {
  return {
    chat: make('chat'),
    terminal: make('terminal'),
    filesystem: make('filesystem'),
    monitor: make('monitor'),
  };
}

function emptySets(): Record<TabKind, Set<string>> {
  return byKind(() => observable.set<string>());
}

function changeSet(set: Set<string>, ids: readonly string[], mode: 'add' | 'delete'): boolean {
  const sizeBefore = set.size;
  for (const id of ids) set[mode](id);
  return set.size !== sizeBefore;
}
