import { compareShallow } from 'mobx';
import {
  bindTabs,
  type LayoutTree,
  listPanelIdsOfKind,
  listPanels,
  PANEL_KIND_META_REGISTRY,
  type PanelTabBinding,
  type PanelTabs,
  supportsTabs,
  unique,
} from '../tree/LayoutTree.ts';
import { bindingOf, shownAmong } from '../tree/tabBindings.ts';
import { removePanel } from '../tree/treeOperations.ts';
import type { LayoutOwner } from './LayoutOwner.ts';
import { getKnownInventory, PANEL_KIND_ADAPTERS, PANEL_KIND_LIST } from './panelKindAdapters.ts';

/**
 * The tree in agreement with the window's tabs: each tab in exactly one panel of its kind, no kind over its limit,
 * and no empty panel but the pinned ones and the last. What did not change keeps its identity, the tree included.
 */
export function runBindingPass(
  tree: LayoutTree,
  owner: LayoutOwner,
  pinnedPanelIds: ReadonlySet<string>,
): LayoutTree {
  const limited = enforcePanelKindLimits(tree, owner);
  const bindings = computeBindingsForTree(limited, owner);
  // An empty panel gives no tab to another when it goes, so the bindings hold through all removals.
  const pruned = listPanels(limited)
    .filter(({ panel: { id, kind } }) => {
      const isEmpty = bindings[id]?.tabIds.length === 0;
      return isEmpty && !pinnedPanelIds.has(id) && PANEL_KIND_ADAPTERS[kind].isOwnerInventoryHydrated(owner);
    })
    .reduce((rest, { panel }) => removePanel(rest, panel.id), limited);
  const remaining = new Set(listPanels(pruned).map(({ panel }) => panel.id));
  const panelTabs = Object.fromEntries(
    Object.entries(bindings).filter(([panelId]) => remaining.has(panelId)),
  );
  return compareShallow(panelTabs, pruned.panelTabs) ? pruned : { ...pruned, panelTabs };
}

function enforcePanelKindLimits(tree: LayoutTree, owner: LayoutOwner): LayoutTree {
  let limited = tree;
  for (const kind of PANEL_KIND_LIST) {
    const { maxPanels = Infinity } = PANEL_KIND_META_REGISTRY[kind];
    for (const surplusId of listPanelIdsOfKind(limited, kind).slice(maxPanels).reverse()) {
      limited = removePanel(limited, surplusId);
      owner.onPanelRemoved(kind);
    }
  }
  return limited;
}

/** A panel goes on showing its tab for as long as it has it. Only one that has shown none yet takes the window's active tab. */
function computeBindingsForTree(tree: LayoutTree, owner: LayoutOwner): PanelTabs {
  const bindings: Record<string, PanelTabBinding> = {};
  for (const kind of PANEL_KIND_LIST.filter(supportsTabs)) {
    const panelIds = listPanelIdsOfKind(tree, kind);
    if (panelIds.length === 0) continue;
    const stored = panelIds.map((panelId) => bindingOf(tree, panelId));
    const inventory = getKnownInventory(owner, kind);
    const tabLists = inventory ? shareOut(inventory, stored) : stored.map(({ tabIds }) => unique(tabIds));
    tabLists.forEach((tabIds, index) => {
      const shown =
        shownAmong(tabIds, kind, stored[index]) ?? PANEL_KIND_ADAPTERS[kind].getGlobalActiveTabId(owner);
      bindings[panelIds[index]] = keepIfEqual(stored[index], bindTabs(tabIds, shown));
    });
  }
  return bindings;
}

/** Each tab stays in the first panel that holds it; tabs that none holds go to the end of the first panel. */
function shareOut(inventory: readonly string[], stored: readonly PanelTabBinding[]): string[][] {
  const untaken = new Set(inventory);
  const [first, ...others] = stored.map(({ tabIds }) => tabIds.filter((id) => untaken.delete(id)));
  return [[...first, ...untaken], ...others];
}

function keepIfEqual(old: PanelTabBinding, next: PanelTabBinding): PanelTabBinding {
  if (!compareShallow(old.tabIds, next.tabIds)) return next;
  return old.activeTabId === next.activeTabId ? old : { ...next, tabIds: old.tabIds };
}
