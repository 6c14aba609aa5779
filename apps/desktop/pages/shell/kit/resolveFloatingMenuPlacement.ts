import { clamp } from '@tovrel/shared/util/clamp.ts';

export const MENU_MAX_HEIGHT = 300;

/** All in pixels of the viewport. */
export interface FloatingMenuPlacementInput {
  anchorRect: { left: number; top: number; height: number; width?: number };
  menuWidth: number;
  menuHeight: number;
  viewportWidth: number;
  viewportHeight: number;
  /** Kept from the viewport's edges. */
  margin?: number;
  /** Kept from the anchor. */
  gap?: number;
  /** 0 sets no limit. */
  preferredMaxHeight?: number;
}

export interface FloatingMenuPlacement {
  top: number;
  left: number;
  maxHeight: number;
  maxWidth: number;
  direction: 'below' | 'above';
}

const length = (value: number | undefined, fallback = 0) =>
  value !== undefined && Number.isFinite(value) ? Math.max(0, value) : fallback;

/** Puts a menu under its anchor, or above it where it does not fit and there is more room. */
export function resolveFloatingMenuPlacement(input: FloatingMenuPlacementInput): FloatingMenuPlacement {
  const { left, top, height } = input.anchorRect;
  const margin = length(input.margin, 8);
  const gap = length(input.gap, 4);
  const heightLimit = length(input.preferredMaxHeight, MENU_MAX_HEIGHT) || Number.POSITIVE_INFINITY;
  const viewportWidth = length(input.viewportWidth);
  const viewportHeight = length(input.viewportHeight);

  const roomBelow = length(viewportHeight - (top + height) - gap - margin);
  const roomAbove = length(top - gap - margin);
  const desiredHeight = Math.min(length(input.menuHeight), heightLimit);
  const isBelow = roomBelow >= desiredHeight || roomBelow >= roomAbove;
  const room = isBelow ? roomBelow : roomAbove;
  const shownHeight = Math.min(desiredHeight, room);
  const maxWidth = length(viewportWidth - 2 * margin);
  const shownWidth = Math.min(length(input.menuWidth), maxWidth);

  return {
    top: clamp(
      isBelow ? top + height + gap : top - gap - shownHeight,
      margin,
      viewportHeight - margin - shownHeight,
    ),
    left: clamp(left, margin, viewportWidth - margin - shownWidth),
    maxHeight: Math.min(room, heightLimit),
    maxWidth,
    direction: isBelow ? 'below' : 'above',
  };
}

/** The scroll offset nearest to the present one at which a list shows the whole item. */
export function resolveActiveMenuItemScrollTop(input: {
  itemTop: number;
  itemHeight: number;
  viewportScrollTop: number;
  viewportHeight: number;
}): number {
  const itemTop = length(input.itemTop);
  const scrollTop = length(input.viewportScrollTop);
  if (itemTop < scrollTop) return itemTop;
  return Math.max(scrollTop, itemTop + length(input.itemHeight) - length(input.viewportHeight));
}
