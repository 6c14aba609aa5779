// The one contract between the views and the drag-and-drop controller, which finds its elements by these marks.
import type { PanelKind } from '../tree/LayoutTree.ts';

/** The floating list of a compact tab select, which lies outside the workspace. */
export const COMPACT_TAB_MENU_CLASS = 'korvash-compact-tab-menu';

export function panelAttributes(panelId: string, kind: PanelKind) {
  return { 'data-layout-panel-id': panelId, 'data-layout-panel-kind': kind };
}

export function tabBarAttributes(panelId: string, kind: PanelKind) {
  return { 'data-layout-tab-bar': true, 'data-layout-tab-panel-id': panelId, 'data-layout-tab-kind': kind };
}

export function tabAttributes(panelId: string, kind: PanelKind, tabId: string) {
  return {
    draggable: true,
    'data-layout-tab-draggable': true,
    'data-layout-tab-id': tabId,
    'data-layout-tab-kind': kind,
    'data-layout-tab-panel-id': panelId,
  };
}
