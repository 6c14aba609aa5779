// What a drop does. A window changes itself first and tells the source afterwards: for a moment both show a tab,
// but never neither.
import type { AppStore } from '../../stores/AppStore.ts';
import type {
  CrossWindowPanelDragPayload,
  CrossWindowTabDragPayload,
} from '../../stores/windows/dragState.ts';
import type { Dragged, DropTarget } from '../store/LayoutDrag.ts';
import { supportsTabs } from '../tree/LayoutTree.ts';
import { isClosableKind, type WorkspaceActions } from '../WorkspaceActions.ts';
import type { DetachedWindows } from '../windows/DetachedWindows.ts';
import { takeInTabs } from '../windows/panelContents.ts';
import type { WindowLink } from '../windows/WindowLink.ts';

export type DropZone = 'trash' | 'detach';

export interface DropCollaborators {
  store: AppStore;
  link: WindowLink;
  actions: WorkspaceActions;
  windows: DetachedWindows;
}

export function dropOnZone({ actions, windows }: DropCollaborators, dragged: Dragged, zone: DropZone): void {
  if (dragged.type === 'panel') {
    if (zone === 'trash') actions.requestClosePanel(dragged.panelId);
    else windows.requestDetachPanelToWindow(dragged.panelId);
  } else if (dragged.type === 'tab') {
    if (zone === 'trash') actions.requestCloseTabsByKind(dragged.tab.kind, [dragged.tab.tabId]);
    else windows.requestDetachTabToWindow(dragged.tab);
  }
}

/** The tab becomes this window's first: the closing question may be cancelled, the new window may not open. */
export function dropForeignTabOnZone(
  collaborators: DropCollaborators,
  tab: CrossWindowTabDragPayload,
  zone: DropZone,
): void {
  if (zone === 'trash' && !isClosableKind(tab.kind)) return;
  takeOverTab(collaborators, tab, () => collaborators.store.layout.syncPanelBindings());
  dropOnZone(collaborators, { type: 'tab', tab }, zone);
}

/** Where the target has no room, the tab goes to the first panel of its kind; without one it stays where it was. */
export function dropForeignTab(
  collaborators: DropCollaborators,
  tab: CrossWindowTabDragPayload,
  target: DropTarget,
): void {
  const { layout } = collaborators.store;
  if (layout.drag.canAcceptTabDrop(tab.kind, target)) {
    takeOverTab(collaborators, tab, () => layout.commitTabDrop(tab, target));
    return;
  }
  const panelId = layout.ensurePrimaryPanelForKind(tab.kind);
  if (panelId) takeOverTab(collaborators, tab, () => layout.attachTabToPanel(tab.kind, tab.tabId, panelId));
}

function takeOverTab(
  { store, link }: DropCollaborators,
  tab: CrossWindowTabDragPayload,
  place: () => void,
): void {
  const { sourceClientId, kind, tabId, terminalTab } = tab;
  takeInTabs(store, kind, { tabBinding: { tabIds: [tabId] }, terminalTabs: terminalTab && [terminalTab] });
  place();
  link.reportTabMoved(sourceClientId, kind, tabId);
}

/** A panel whose contents did not come along is refused: its source would throw them away. */
export async function dropForeignPanel(
  { store, link }: DropCollaborators,
  panel: CrossWindowPanelDragPayload,
  target: DropTarget,
): Promise<void> {
  const { sourceClientId, sourcePanelId, kind, tabBinding, fileEditorSnapshot } = panel;
  if (supportsTabs(kind) && !tabBinding) return;
  const isWelcome = () => store.layout.drag.canAcceptExternalPanelDrop(kind, target);
  if (!isWelcome() || !(await store.canClosePanel(kind)) || !isWelcome()) return;
  if (kind === 'fileEditor' && !store.fileEditor.restoreSnapshot(fileEditorSnapshot)) return;
  takeInTabs(store, kind, panel);
  store.layout.importPanelFromExternal(kind, tabBinding, target);
  const tabIds = [...(tabBinding?.tabIds ?? [])];
  link.postWindowingMessage({
    type: 'panel-moved',
    sourceClientId,
    targetClientId: store.windowClientId,
    sourcePanelId,
    kind,
    tabIds,
  });
}
