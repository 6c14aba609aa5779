import type { MouseEvent } from 'react';
import type { AppStore } from '../../stores/AppStore.ts';
import type { DraggedTab } from '../store/LayoutDrag.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

/** What the workspace gives a panel. The callbacks keep their identity for the panel's life. */
export interface PanelRendererProps {
  store: AppStore;
  panelId: string;
  /** In the order of the strip; the same list until that changes. */
  tabIds: readonly string[];
  activeTabId: string | null;
  onSelectTab(tabId: string): void;
  /** The user has closed the tab, and the host still looks whether something would be lost with it. */
  isClosing(tabId: string): boolean;
  /** Asks first where closing ends a shell. */
  onRequestCloseTabs(tabIds: readonly string[]): void;
  onRequestCloseTabsByKind(kind: PanelKind, tabIds: readonly string[]): void;
  onRequestOpenTabInDetachedWindow(tab: DraggedTab): void;
  onLayoutHeaderContextMenu(event: MouseEvent): void;
}
