import type { PanelTabDisplayMode } from '@tovrel/shared/settings/uiSettings.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

/** At this width in px and below, a panel's tabs are stacked into one select. */
const PANEL_TAB_BAR_LAYOUT: Record<PanelKind, { hardCompactWidth: number }> = {
  terminal: { hardCompactWidth: 260 },
  chat: { hardCompactWidth: 360 },
  filesystem: { hardCompactWidth: 260 },
  fileEditor: { hardCompactWidth: 0 },
  monitor: { hardCompactWidth: 260 },
  listPanel: { hardCompactWidth: 260 },
};

/** `width` is 0 for a panel that has not been measured. */
export function resolvePanelTabBarMode(
  kind: PanelKind,
  width: number,
  tabCount: number,
  displayMode: PanelTabDisplayMode,
): 'strip' | 'select' {
  if (tabCount <= 0 || displayMode === 'expanded') return 'strip';
  if (displayMode === 'select') return 'select';
  return tabCount > 1 && width > 0 && width <= PANEL_TAB_BAR_LAYOUT[kind].hardCompactWidth
    ? 'select'
    : 'strip';
}
