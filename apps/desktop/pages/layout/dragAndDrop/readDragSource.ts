import type { AppStore } from '../../stores/AppStore.ts';
import type { Dragged } from '../store/LayoutDrag.ts';
import { bindTabs, isPanelKind, supportsTabs } from '../tree/LayoutTree.ts';
import { packPanel, packTabs } from '../windows/panelContents.ts';
import type { CarriedDrag } from './dragPayloads.ts';

/** A drag that begins here: what this window's store drags, and what the other windows are told. */
export interface DragSource {
  dragged: Dragged;
  carried: CarriedDrag;
}

export function readTabSource(store: AppStore, element: HTMLElement): DragSource | null {
  const { layoutTabId: tabId, layoutTabKind: kind, layoutTabPanelId: sourcePanelId } = element.dataset;
  if (!tabId || !sourcePanelId || !isPanelKind(kind) || !supportsTabs(kind)) return null;
  const tab = { tabId, kind, sourcePanelId };
  const terminalTab = packTabs(store, bindTabs([tabId])).terminalTabs?.[0];
  const tabPayload = { ...tab, sourceClientId: store.windowClientId, terminalTab };
  return { dragged: { type: 'tab', tab }, carried: { dragKind: 'tab', tabPayload } };
}

/** The main window keeps its last panel; a detached window may give its last one away, and then closes. */
export function readPanelSource(store: AppStore, header: HTMLElement): DragSource | null {
  const { layoutPanelId: panelId, layoutPanelKind: kind } = header.dataset;
  if (!panelId || !isPanelKind(kind)) return null;
  if (!store.layout.canRemovePanel(panelId) && !store.isDetachedWindow) return null;
  const identity = { sourceClientId: store.windowClientId, sourcePanelId: panelId, kind };
  const panelPayload = { ...identity, ...packPanel(store, panelId, kind) };
  return { dragged: { type: 'panel', panelId }, carried: { dragKind: 'panel', panelPayload } };
}
