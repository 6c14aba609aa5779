import type { AppStore } from '../../stores/AppStore.ts';
import type { CrossWindowPanelDragPayload } from '../../stores/windows/dragState.ts';
import { collectWindowingTerminalTabSnapshots } from '../../stores/windows/terminalTabSnapshots.ts';
import { bindTabs, type PanelKind, type PanelTabBinding, supportsTabs } from '../tree/LayoutTree.ts';

/** What another window needs to show a panel. It holds no secret. */
export type PanelContents = Pick<
  CrossWindowPanelDragPayload,
  'tabBinding' | 'terminalTabs' | 'fileEditorSnapshot'
>;

export function packPanel(store: AppStore, panelId: string, kind: PanelKind): PanelContents {
  const { layout } = store;
  if (kind === 'fileEditor') return { fileEditorSnapshot: store.fileEditor.captureSnapshot() };
  if (!supportsTabs(kind)) return {};
  return packTabs(store, bindTabs(layout.getPanelTabIds(panelId), layout.getPanelActiveTabId(panelId)));
}

/** A tab that has never connected is started now: only this window holds its credentials. */
export function packTabs(store: AppStore, tabBinding: PanelTabBinding): PanelContents {
  store.startWaitingTabs(tabBinding.tabIds);
  return { tabBinding, terminalTabs: collectWindowingTerminalTabSnapshots(store, tabBinding.tabIds) };
}

/** Makes tabs from another window this window's own; the caller puts them into a panel. */
export function takeInTabs(
  store: AppStore,
  kind: PanelKind,
  { tabBinding, terminalTabs }: PanelContents,
): void {
  const tabIds = store.materializeTransferredTabs(kind, tabBinding?.tabIds ?? [], { terminalTabs });
  store.unsuppressTabs(kind, tabIds, { syncLayout: false });
  store.hydrateTransferredTabs(kind, tabIds);
}

/** Another window shows these tabs now. They stay open; a panel that they leave empty goes. */
export function letTabsGo(store: AppStore, kind: PanelKind, tabIds: readonly string[]): void {
  store.suppressTabs(kind, tabIds, { syncLayout: false });
  store.layout.detachTabsFromLayout(kind, tabIds);
}

/** Another window shows this panel now. The last panel of a window stays, emptied. */
export function letPanelGo(
  store: AppStore,
  panelId: string,
  kind: PanelKind,
  tabIds: readonly string[],
): void {
  store.suppressTabs(kind, tabIds, { syncLayout: false });
  store.layout.removePanel(panelId);
  store.layout.detachTabsFromLayout(kind, tabIds);
  store.onPanelRemoved(kind);
}
