/*
 * Turns a pointer position and measured rectangles into the tab that a dragged one would land
 * beside, and the mark to draw there. The bar version compares x with the middles of the other
 * tabs, the menu version compares y with the middle of one row. Both work on their arguments alone
 * and round the mark to whole pixels.
 */
import type { LayoutRect } from '../tree/geometry.ts';
import type { TabAnchor } from '../tree/tabBindings.ts';

const TAB_BAR_INDICATOR_INSET_Y = 4;
const COMPACT_MENU_INDICATOR_INSET_X = 8;
const INDICATOR_THICKNESS = 2;
/**
 * Keeps the mark visible in small places: a bar 20 px high would leave 20 - 8 = 12, and gets 16.
 */
const INDICATOR_MIN_LENGTH = 16;

/** A tab on the screen. */
export interface PlacedTab {
  tabId: string;
  rect: LayoutRect;
}

/** Where a dragged tab would land among others, and the mark that shows it, in px of the window. */
export interface ReorderHint extends Required<TabAnchor> {
  indicatorRect: LayoutRect;
}

export function resolveHorizontalTabBarReorderHint(
  bar: LayoutRect,
  tabs: readonly PlacedTab[],
  draggedTabId: string,
  x: number,
): ReorderHint {
  // `filter` makes a new array, so the sort does not touch the caller's list. `find` below needs
  // this order to meet the leftmost tab not yet passed.
  const others = tabs.filter(({ tabId }) => tabId !== draggedTabId).sort((a, b) => a.rect.left - b.rect.left);
  const markAt = (edge: number): LayoutRect => ({
    left: Math.round(edge - INDICATOR_THICKNESS / 2),
    top: Math.round(bar.top + TAB_BAR_INDICATOR_INSET_Y),
    width: INDICATOR_THICKNESS,
    height: Math.round(Math.max(INDICATOR_MIN_LENGTH, bar.height - 2 * TAB_BAR_INDICATOR_INSET_Y)),
  });
  const next = others.find(({ rect }, index) => {
    const middle = rect.left + rect.width / 2;
    // Exactly on a middle, only the first tab counts as not yet passed: with middles at 50 and
    // 150, x = 50 lands before the first, x = 150 behind the second.
    return x < middle || (index === 0 && x === middle);
  });
  if (next) return { anchorTabId: next.tabId, position: 'before', indicatorRect: markAt(next.rect.left) };
  const last = others.at(-1);
  const end = last ? last.rect.left + last.rect.width : bar.left + 8;
  return { anchorTabId: last?.tabId ?? null, position: 'after', indicatorRect: markAt(end) };
}

/** Null over the dragged tab's own row. */
export function resolveCompactMenuTabReorderHint(
  { tabId, rect }: PlacedTab,
  draggedTabId: string,
  y: number,
): ReorderHint | null {
  if (tabId === draggedTabId) return null;
  const isBefore = y < rect.top + rect.height / 2;
  return {
    anchorTabId: tabId,
    position: isBefore ? 'before' : 'after',
    indicatorRect: {
      left: Math.round(rect.left + COMPACT_MENU_INDICATOR_INSET_X),
      top: Math.round(isBefore ? rect.top : rect.top + rect.height - INDICATOR_THICKNESS),
      width: Math.round(Math.max(INDICATOR_MIN_LENGTH, rect.width - 2 * COMPACT_MENU_INDICATOR_INSET_X)),
      height: INDICATOR_THICKNESS,
    },
  };
}
