import type { Dragged, DraggedTab, DropTarget } from '../store/LayoutDrag.ts';
import { determineDropDirection, resolveExternalPanelDropDirection } from '../tree/dropDirection.ts';
import type { LayoutRect } from '../tree/geometry.ts';
import {
  type PlacedTab,
  type ReorderHint,
  resolveCompactMenuTabReorderHint,
  resolveHorizontalTabBarReorderHint,
} from './reorderHints.ts';

export interface DropPlace {
  target: DropTarget;
  /** The mark between two tabs. */
  indicatorRect?: LayoutRect;
}

/** Where the dragged thing would go if it were let go over this element, at this point of the window. */
export function resolveDropTarget(
  dragged: Dragged,
  element: Element,
  x: number,
  y: number,
): DropPlace | null {
  const amongTabs = dragged.type === 'tab' ? resolveAmongTabs(dragged.tab, element, x, y) : null;
  if (amongTabs) return amongTabs;

  // Not the nearest element with a panel id: a header has one too, and its rectangle is not the panel's.
  const leaf = element.closest<HTMLElement>('.panel-leaf');
  const panelId = leaf?.dataset.layoutPanelId;
  if (!panelId || (dragged.type === 'panel' && dragged.panelId === panelId)) return null;
  const determine =
    dragged.type === 'externalPanel' ? resolveExternalPanelDropDirection : determineDropDirection;
  const direction = determine(leaf.getBoundingClientRect(), x, y);
  const isStranger = dragged.type === 'tab' && dragged.tab.kind !== leaf.dataset.layoutPanelKind;
  return !direction || (isStranger && direction === 'center') ? null : { target: { panelId, direction } };
}

/** A row of a compact menu comes first: it lies outside every panel and every bar. */
function resolveAmongTabs(
  { kind, tabId }: DraggedTab,
  element: Element,
  x: number,
  y: number,
): DropPlace | null {
  const ofKind = `[data-layout-tab-kind="${kind}"]`;
  const row = element.closest<HTMLElement>(`[data-layout-tab-menu-item]${ofKind}`);
  if (row) return toPlace(row, resolveCompactMenuTabReorderHint(placed(row), tabId, y));
  const bar = element.closest<HTMLElement>(`[data-layout-tab-bar]${ofKind}`);
  if (!bar) return null;
  const tabs = [...bar.querySelectorAll<HTMLElement>('[data-layout-tab-id]')].map(placed);
  return toPlace(bar, resolveHorizontalTabBarReorderHint(bar.getBoundingClientRect(), tabs, tabId, x));
}

function placed(tab: HTMLElement): PlacedTab {
  return { tabId: tab.dataset.layoutTabId ?? '', rect: tab.getBoundingClientRect() };
}

function toPlace(holder: HTMLElement, hint: ReorderHint | null): DropPlace | null {
  const panelId = holder.dataset.layoutTabPanelId;
  if (!panelId || !hint) return null;
  const { indicatorRect, ...reorder } = hint;
  return { target: { panelId, direction: 'center', reorder }, indicatorRect };
}
