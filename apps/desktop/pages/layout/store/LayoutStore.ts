import { compareShallow, computed, makeAutoObservable, reaction } from 'mobx';
import { type SplitPlacement, toSplitPlacement } from '../tree/dropDirection.ts';
import {
  computeLayoutGeometry,
  DEFAULT_VIEWPORT,
  type LayoutGeometry,
  type LayoutRect,
  type LayoutViewport,
} from '../tree/geometry.ts';
import {
  bindTabs,
  getFirstPanelId,
  type LayoutTree,
  listPanelIdsOfKind,
  listPanels,
  makePanelId,
  type Panel,
  type PanelKind,
  type PanelTabBinding,
  type PanelTabs,
  type SplitNode,
  type SplitPosition,
  supportsTabs,
  unique,
} from '../tree/LayoutTree.ts';
import {
  clampSplitSizesToChildMinSizePercentages,
  computeChildMinSizePercentages,
  raiseToMinimumSizes,
} from '../tree/minimumSizes.ts';
import { projectSplit } from '../tree/projectSplit.ts';
import { buildLayoutTree } from '../tree/storedLayoutTree.ts';
import {
  bindingOf,
  collectTabIds,
  createTreeWithMovedTab,
  createTreeWithoutTabs,
  type TabAnchor,
  withBinding,
} from '../tree/tabBindings.ts';
import {
  findSplitNodeById,
  removePanel,
  setSplitSizes,
  splitPanelWithPanelId,
} from '../tree/treeOperations.ts';
import { canApplyRestoredTree, validateLayoutTree } from '../tree/validateLayoutTree.ts';
import { runBindingPass } from './bindingPass.ts';
import { type DraggedTab, type DropTarget, LayoutDrag } from './LayoutDrag.ts';
import type { LayoutOwner } from './LayoutOwner.ts';
import { LayoutPersistence } from './LayoutPersistence.ts';
import { getKnownInventory, PANEL_KIND_ADAPTERS, PANEL_KIND_LIST } from './panelKindAdapters.ts';

/** To the left or to the right. */
export type TabStep = -1 | 1;

/** The panels of one window. Every change of them passes here: it is validated, bound to the tabs and written. */
export class LayoutStore {
  tree = buildLayoutTree();
  /** True once the stored layout has been read. */
  isReady = false;
  viewport: LayoutViewport = DEFAULT_VIEWPORT;
  readonly persistence: LayoutPersistence;
  readonly drag = new LayoutDrag(this);

  readonly #owner: LayoutOwner;
  /** Panels that stay although they are empty, until their first tab comes. */
  #pinnedEmptyPanelIds = new Set<string>();

  constructor(owner: LayoutOwner) {
    this.#owner = owner;
    this.persistence = new LayoutPersistence(owner, this);
    makeAutoObservable(
      this,
      { panels: computed({ equals: compareShallow }) },
      { deep: false, autoBind: true },
    );
    // A panel that opens begins with the tab in which the user is.
    reaction(
      () => this.#focusedTab,
      ([kind, tabId]) => tabId && PANEL_KIND_ADAPTERS[kind].setGlobalActiveTab(owner, tabId),
      { equals: compareShallow },
    );
  }

  /** In panel order. Like the next two it stays the same while a divider moves, and so do those who read it. */
  get panels(): Panel[] {
    return listPanels(this.tree).map(({ panel }) => panel);
  }

  get panelTabs(): PanelTabs | undefined {
    return this.tree.panelTabs;
  }

  get focusedPanelId(): string | undefined {
    return this.tree.focusedPanelId;
  }

  get geometry(): LayoutGeometry {
    return computeLayoutGeometry(this.tree, this.viewport);
  }

  getPanelIdsByKind(kind: PanelKind): string[] {
    return this.panels.filter((panel) => panel.kind === kind).map(({ id }) => id);
  }

  getPrimaryPanelId(kind: PanelKind): string | null {
    return this.getPanelIdsByKind(kind).at(0) ?? null;
  }

  getPanelKindById(panelId: string): PanelKind | null {
    return this.panels.find(({ id }) => id === panelId)?.kind ?? null;
  }

  getPanelTabIds(panelId: string): readonly string[] {
    return bindingOf(this, panelId).tabIds;
  }

  getPanelActiveTabId(panelId: string): string | null {
    const { tabIds, activeTabId } = bindingOf(this, panelId);
    return bindTabs(tabIds, activeTabId).activeTabId ?? null;
  }

  /** The tabs that stand in front in the kind's panels. */
  getShownTabIds(kind: PanelKind): string[] {
    return this.getPanelIdsByKind(kind).flatMap((id) => this.getPanelActiveTabId(id) ?? []);
  }

  /** The panel in which the tab stands as one of this kind. */
  getPanelIdOfTab(kind: PanelKind, tabId: string | null | undefined): string | undefined {
    return this.getPanelIdsByKind(kind).find((id) => this.getPanelTabIds(id).some((held) => held === tabId));
  }

  getPanelRect(panelId: string): LayoutRect | null {
    return this.geometry.panelRects.get(panelId) ?? null;
  }

  /** Starts from the owner's settings, and writes nothing. */
  bootstrap(): void {
    const stored = this.#owner.settings?.layout;
    this.persistence.loadSlots(stored);
    this.#installStored(buildLayoutTree(stored));
    this.syncPanelBindings({ persist: false });
    this.isReady = true;
  }

  /** A panel that the tree lacks is closed like any other, and the user may keep that open. */
  async mayRestoreTree(tree: LayoutTree): Promise<boolean> {
    if (!canApplyRestoredTree(tree, this.viewport)) return false;
    for (const kind of this.#kindsLostWith(tree)) if (!(await this.#owner.canClosePanel(kind))) return false;
    return true;
  }

  /** Installs the tree of a saved slot, which may be too tight for the window. Its chats are opened again. */
  restoreTree(tree: LayoutTree): boolean {
    if (!canApplyRestoredTree(tree, this.viewport)) return false;
    const owner = this.#owner;
    const lostKinds = this.#kindsLostWith(tree);
    owner.hydrateTransferredTabs(
      'chat',
      owner.materializeTransferredTabs('chat', collectTabIds(tree, 'chat')),
    );
    this.#installStored(tree);
    for (const kind of lostKinds) owner.onPanelRemoved(kind);
    for (const kind of PANEL_KIND_LIST) {
      const inventory = getKnownInventory(owner, kind);
      if (inventory)
        this.pinPanelsAsRestorePlaceholder(this.getPanelsWithMissingTabBindings(kind, inventory));
    }
    this.syncPanelBindings({ persist: false });
    return true;
  }

  setViewport(width: number, height: number): void {
    const toExtent = (px: number) => (Number.isFinite(px) ? Math.max(0, px) : 0);
    this.viewport = { width: toExtent(width), height: toExtent(height) };
  }

  /** The end of every change of structure. False, and nothing changes, when the tree does not fit the window. */
  applyTree(tree: LayoutTree): boolean {
    if (tree === this.tree || !validateLayoutTree(tree, this.viewport, this.tree).valid) return false;
    this.#install(tree);
    return true;
  }

  /** Makes the bindings agree with the tabs that the window has; to be called whenever those change. */
  syncPanelBindings({ persist = true } = {}): void {
    this.tree = runBindingPass(this.tree, this.#owner, this.#pinnedEmptyPanelIds);
    this.#pinnedEmptyPanelIds = this.#pinnedEmptyPanelIds.intersection(this.#emptyPanelIds());
    if (persist) this.persistence.saveLayoutDebounced();
  }

  getPanelsWithMissingTabBindings(kind: PanelKind, ownerTabIds: readonly string[]): string[] {
    const present = new Set(ownerTabIds);
    return this.getPanelIdsByKind(kind).filter((id) =>
      this.getPanelTabIds(id).some((tab) => !present.has(tab)),
    );
  }

  /** These panels keep their place although their tabs are gone. */
  pinPanelsAsRestorePlaceholder(panelIds: readonly string[]): void {
    for (const id of panelIds) this.#pinnedEmptyPanelIds.add(id);
  }

  setFocusedPanel(panelId: string): void {
    if (panelId === this.focusedPanelId) return;
    this.tree = { ...this.tree, focusedPanelId: panelId };
    this.persistence.saveLayoutDebounced();
  }

  focusPrimaryPanel(kind: PanelKind): string | null {
    const panelId = this.getPrimaryPanelId(kind);
    if (panelId) this.setFocusedPanel(panelId);
    return panelId;
  }

  /** The kind's first panel, made when there is none: beside the focused panel, else where there is room; null without any. */
  ensurePrimaryPanelForKind(kind: PanelKind): string | null {
    const primaryId = this.getPrimaryPanelId(kind);
    if (primaryId) return primaryId;
    if (kind === 'listPanel') return this.#openListPanel();
    for (const edge of ['right', 'bottom'] as const) {
      for (const besideId of this.#placesForNewPanel()) {
        const panelId = this.splitPanel(besideId, kind, toSplitPlacement(edge));
        if (panelId) return panelId;
      }
    }
    return null;
  }

  canSplitPanel(panelId: string, kind: PanelKind, placement: SplitPlacement): boolean {
    return projectSplit(this, panelId, kind, placement) !== null;
  }

  /** Opens an empty panel beside another, and answers its id. */
  splitPanel(panelId: string, kind: PanelKind, placement: SplitPlacement): string | null {
    const newPanelId = makePanelId(kind);
    const split = projectSplit(this, panelId, kind, placement, newPanelId);
    if (!split) return null;
    this.#pinnedEmptyPanelIds.add(newPanelId);
    this.#install(split);
    return newPanelId;
  }

  canRemovePanel(panelId: string): boolean {
    return this.panels.length > 1 && this.getPanelKindById(panelId) !== null;
  }

  /** Also in a window that is too small for the rest: a removal only ever makes room. */
  removePanel(panelId: string): void {
    if (this.canRemovePanel(panelId)) this.#install(removePanel(this.tree, panelId));
  }

  getChildMinSizePercentages(split: SplitNode): number[] {
    const size = this.geometry.nodeRects.get(split.id) ?? this.viewport;
    return computeChildMinSizePercentages(split, size, this.viewport.height);
  }

  setSplitSizes(splitId: string, sizes: readonly number[]): void {
    const split = findSplitNodeById(this.tree.root, splitId);
    if (!split) return;
    const clamped = clampSplitSizesToChildMinSizePercentages(sizes, this.getChildMinSizePercentages(split));
    this.applyTree(setSplitSizes(this.tree, splitId, clamped));
  }

  setPanelActiveTab(panelId: string, tabId: string): void {
    const kind = this.getPanelKindById(panelId);
    const tabIds = this.getPanelTabIds(panelId);
    if (!kind || !tabIds.includes(tabId)) return;
    this.tree = withBinding(this.tree, panelId, { tabIds, activeTabId: tabId });
    this.persistence.saveLayoutDebounced();
    this.#giveKeysTo(kind, tabId);
  }

  /** Round the ends: behind the last tab comes the first one. */
  showNeighbourTab(panelId: string, step: TabStep): void {
    const neighbour = this.#neighbourTab(panelId, step);
    if (neighbour) this.setPanelActiveTab(panelId, neighbour.id);
  }

  /** Moves the shown tab by one place, and round the ends too. */
  moveShownTab(panelId: string, step: TabStep): void {
    const [kind, tabId] = [this.getPanelKindById(panelId), this.getPanelActiveTabId(panelId)];
    const neighbour = this.#neighbourTab(panelId, step);
    if (!kind || !tabId || !neighbour) return;
    const { id: anchorTabId, position } = neighbour;
    this.attachTabToPanel(kind, tabId, panelId, { anchorTabId, position });
  }

  /** Shows the tab, and leaves the focus and the keys where they are. */
  uncoverTab(panelId: string, tabId: string): void {
    const binding = { tabIds: this.getPanelTabIds(panelId), activeTabId: tabId };
    const { focusedPanelId } = this;
    this.tree = { ...withBinding(this.tree, panelId, binding), focusedPanelId };
  }

  /** Moves the tab into a panel of its kind, at the end unless an anchor is given, and shows it. */
  attachTabToPanel(kind: PanelKind, tabId: string, panelId: string, anchor?: TabAnchor): void {
    this.#owner.showTabsInLayout(kind, [tabId]);
    const moved = createTreeWithMovedTab(this.tree, kind, tabId, panelId, anchor);
    if (!moved) return;
    this.#install(moved);
    this.#giveKeysTo(kind, tabId);
  }

  attachTabToPrimaryPanel(kind: PanelKind, tabId: string): void {
    const panelId = this.getPrimaryPanelId(kind);
    if (panelId) this.attachTabToPanel(kind, tabId, panelId);
  }

  /** The tabs must have left the inventory, or the pass hands them back to the kind's first panel. */
  detachTabsFromLayout(kind: PanelKind, tabIds: readonly string[]): void {
    const without = createTreeWithoutTabs(this.tree, kind, tabIds);
    if (without !== this.tree) this.#install(without);
  }

  /** Puts the tab into the target, or into a new panel at its edge. A panel that this leaves empty goes. */
  commitTabDrop({ kind, tabId }: DraggedTab, target: DropTarget): void {
    if (!this.drag.canAcceptTabDrop(kind, target)) return;
    if (target.direction === 'center') {
      this.attachTabToPanel(kind, tabId, target.panelId, target.reorder);
      return;
    }
    this.#owner.showTabsInLayout(kind, [tabId]);
    this.importPanelFromExternal(kind, { tabIds: [tabId] }, target);
  }

  /** Opens a panel that holds these tabs: at the target's edge, else beside the focused panel. Answers its id. */
  importPanelFromExternal(
    kind: PanelKind,
    binding?: PanelTabBinding,
    target?: DropTarget | null,
  ): string | null {
    const anchor = this.panels.find(({ id }) => id === this.focusedPanelId) ?? this.panels[0];
    const [besideId, edge] =
      target && target.direction !== 'center' && this.getPanelKindById(target.panelId)
        ? [target.panelId, target.direction]
        : [anchor.id, 'right' as const];
    const panelId = makePanelId(kind);
    const split = projectSplit(this, besideId, kind, toSplitPlacement(edge), panelId);
    if (!split) return null;
    const incoming = bindTabs(supportsTabs(kind) ? unique(binding?.tabIds ?? []) : [], binding?.activeTabId);
    this.#install(withBinding(createTreeWithoutTabs(split, kind, incoming.tabIds), panelId, incoming));
    if (incoming.activeTabId) this.#giveKeysTo(kind, incoming.activeTabId);
    return panelId;
  }

  /** The list belongs at the far left, and every other panel makes room for it. */
  #openListPanel(): string | null {
    const [first] = this.panels;
    const placement = toSplitPlacement('left');
    const panelId = this.splitPanel(first.id, 'listPanel', placement);
    if (panelId) return panelId;
    const list = { id: makePanelId('listPanel'), kind: 'listPanel' } as const;
    const split = splitPanelWithPanelId(this.tree, first.id, list, placement);
    return this.applyTree(raiseToMinimumSizes(split, this.viewport)) ? list.id : null;
  }

  /** The focused panel before the others; the tab list only when it is alone. */
  #placesForNewPanel(): string[] {
    const others = this.panels.filter(({ kind }) => kind !== 'listPanel').map(({ id }) => id);
    const focused = others.filter((id) => id === this.focusedPanelId);
    return others.length > 0 ? unique([...focused, ...others]) : [this.panels[0].id];
  }

  #install(tree: LayoutTree): void {
    this.tree = withFocus(tree);
    this.syncPanelBindings();
  }

  /** A panel that was stored empty was meant to be. */
  #installStored(tree: LayoutTree): void {
    this.tree = withFocus(tree);
    this.#pinnedEmptyPanelIds = this.#emptyPanelIds();
  }

  #emptyPanelIds(): Set<string> {
    return new Set(this.panels.map(({ id }) => id).filter((id) => this.getPanelTabIds(id).length === 0));
  }

  /** Of the shown tab; none where it is alone. */
  #neighbourTab(panelId: string, step: TabStep): { id: string; position: SplitPosition } | undefined {
    const tabIds = this.getPanelTabIds(panelId);
    if (tabIds.length < 2) return undefined;
    const place = tabIds.indexOf(this.getPanelActiveTabId(panelId) ?? '');
    const next = (place + step + tabIds.length) % tabIds.length;
    return { id: tabIds[next], position: next < place ? 'before' : 'after' };
  }

  /** For a tab that the user brings forward. */
  #giveKeysTo(kind: PanelKind, tabId: string): void {
    if (kind === 'terminal') this.#owner.pickTerminal(tabId);
  }

  get #focusedTab(): [PanelKind, string | null] {
    const panel = this.panels.find(({ id }) => id === this.focusedPanelId) ?? this.panels[0];
    return [panel.kind, this.getPanelActiveTabId(panel.id)];
  }

  #kindsLostWith(tree: LayoutTree): PanelKind[] {
    return PANEL_KIND_LIST.filter(
      (kind) => this.getPrimaryPanelId(kind) && listPanelIdsOfKind(tree, kind).length === 0,
    );
  }
}

function withFocus(tree: LayoutTree): LayoutTree {
  return tree.focusedPanelId ? tree : { ...tree, focusedPanelId: getFirstPanelId(tree) };
}
