import type { LayoutSettings } from '@tovrel/shared/settings/settings.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { listPanels, type PanelKind, type PanelTabBinding } from '../../layout/tree/LayoutTree.ts';
import { buildLayoutTree } from '../../layout/tree/storedLayoutTree.ts';
import { bindingOf } from '../../layout/tree/tabBindings.ts';
import { distinctIds } from '../distinctIds.ts';

export interface PersistedChatInventoryState {
  tabIds: string[];
  preferredActiveTabId: string | null;
}

/** The panels of a stored layout in tree order, each with the tabs that it had. */
export function listStoredPanels(
  layout: LayoutSettings,
): (PanelTabBinding & { kind: PanelKind; isFocused: boolean })[] {
  const tree = buildLayoutTree(layout);
  return listPanels(tree).map(({ panel: { id, kind } }) => ({
    ...bindingOf(tree, id),
    kind,
    isFocused: id === tree.focusedPanelId,
  }));
}

/** The chats that a stored layout had open, and the one that was in front. */
export function collectPersistedChatInventoryState(layout: LayoutSettings): PersistedChatInventoryState {
  const panels = listStoredPanels(layout).filter(({ kind }) => kind === 'chat');
  const tabIds = distinctIds(panels.flatMap((panel) => panel.tabIds));
  const withActive = panels.filter((panel) => panel.activeTabId && panel.tabIds.includes(panel.activeTabId));
  const front = withActive.find(({ isFocused }) => isFocused) ?? withActive[0];
  return { tabIds, preferredActiveTabId: front?.activeTabId ?? tabIds[0] ?? null };
}

/** True while the user has never arranged the panels. */
export function isFirstLaunchDefaultLayout({ v2, panelOrder }: LayoutSettings): boolean {
  return !v2 && ['', 'chat,terminal'].includes(panelOrder.join());
}

/** A detached window starts from the tree that it was handed, and from the stored layout in everything else. */
export function withHandedTree(layout: LayoutSettings, layoutTree: object | undefined): LayoutSettings {
  return layoutTree ? { ...layout, v2: asRecord(layoutTree) } : layout;
}
