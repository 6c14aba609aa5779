import {
  bindTabs,
  type LayoutTree,
  listPanelIdsOfKind,
  type PanelKind,
  type PanelTabBinding,
  type SplitPosition,
  supportsTabs,
  unique,
} from './LayoutTree.ts';

/** A place in a tab strip. Without an anchor that the strip holds, it is the end. */
export interface TabAnchor {
  anchorTabId?: string | null;
  position?: SplitPosition;
}

const NO_TABS: PanelTabBinding = { tabIds: [] };

export function bindingOf(tree: Pick<LayoutTree, 'panelTabs'>, panelId: string): PanelTabBinding {
  return tree.panelTabs?.[panelId] ?? NO_TABS;
}

/** The panel gets these tabs, and the focus. */
export function withBinding(tree: LayoutTree, panelId: string, binding: PanelTabBinding): LayoutTree {
  return { ...tree, focusedPanelId: panelId, panelTabs: { ...tree.panelTabs, [panelId]: binding } };
}

/** The tab that a panel shows when these stay. One that has gone hands over to its neighbour, a chat to the left one first. */
export function shownAmong(
  staying: readonly string[],
  kind: PanelKind,
  { tabIds, activeTabId }: PanelTabBinding,
): string | undefined {
  if (!activeTabId) return undefined;
  const place = tabIds.indexOf(activeTabId);
  const [before, after] = [tabIds.slice(0, place).reverse(), tabIds.slice(place + 1)];
  const heirs = kind === 'chat' ? [...before, ...after] : [...after, ...before];
  return [activeTabId, ...heirs].find((id) => staying.includes(id));
}

/** The tabs that the panels of a kind hold, in panel order. */
export function collectTabIds(tree: LayoutTree, kind: PanelKind): string[] {
  return unique(listPanelIdsOfKind(tree, kind).flatMap((panelId) => bindingOf(tree, panelId).tabIds));
}

/** The given tree itself when no panel of the kind holds any of the tabs. */
export function createTreeWithoutTabs(
  tree: LayoutTree,
  kind: PanelKind,
  tabIds: readonly string[],
): LayoutTree {
  const leaving = new Set(tabIds.map((id) => id.trim()));
  const changed = listPanelIdsOfKind(tree, kind).flatMap((panelId): [string, PanelTabBinding][] => {
    const binding = bindingOf(tree, panelId);
    const staying = binding.tabIds.filter((id) => !leaving.has(id));
    if (staying.length === binding.tabIds.length) return [];
    return [[panelId, bindTabs(staying, shownAmong(staying, kind, binding))]];
  });
  return changed.length > 0
    ? { ...tree, panelTabs: { ...tree.panelTabs, ...Object.fromEntries(changed) } }
    : tree;
}

/** The tab becomes the active one of the target; null when that is no panel for tabs of this kind. */
export function createTreeWithMovedTab(
  tree: LayoutTree,
  kind: PanelKind,
  tabId: string,
  targetPanelId: string,
  { anchorTabId, position }: TabAnchor = {},
): LayoutTree | null {
  if (!supportsTabs(kind) || !listPanelIdsOfKind(tree, kind).includes(targetPanelId)) return null;
  const without = createTreeWithoutTabs(tree, kind, [tabId]);
  const others = unique(bindingOf(without, targetPanelId).tabIds);
  const anchor = anchorTabId ? others.indexOf(anchorTabId) : -1;
  const index = anchor < 0 ? others.length : anchor + (position === 'before' ? 0 : 1);
  return withBinding(without, targetPanelId, {
    tabIds: others.toSpliced(index, 0, tabId),
    activeTabId: tabId,
  });
}
