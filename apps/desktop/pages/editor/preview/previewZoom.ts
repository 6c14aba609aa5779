import { clamp } from '@tovrel/shared/util/clamp.ts';

const PREVIEW_WHEEL_DELTA_LINE = 1;
const PREVIEW_WHEEL_DELTA_PAGE = 2;
const LINE_DELTA_PIXELS = 16;
const PAGE_DELTA_PIXELS = 800;
const WHEEL_ZOOM_SENSITIVITY = 0.002;

/** The free margin around an image or a page, in pixels. */
export const PREVIEW_PADDING = 16;
/** A smaller change of scale is none. */
export const ZOOM_EPSILON = 0.0001;

export function shouldHandlePreviewWheelZoom(event: { ctrlKey: boolean; metaKey: boolean }): boolean {
  return event.ctrlKey || event.metaKey;
}

/** In pixels. */
export function normalizePreviewWheelDelta(deltaY: number, deltaMode: number): number {
  if (!Number.isFinite(deltaY)) return 0;
  if (deltaMode === PREVIEW_WHEEL_DELTA_LINE) return deltaY * LINE_DELTA_PIXELS;
  return deltaMode === PREVIEW_WHEEL_DELTA_PAGE ? deltaY * PAGE_DELTA_PIXELS : deltaY;
}

/** Down zooms out, up zooms in, and one event at most halves or doubles. */
export function resolvePreviewWheelZoomMultiplier(deltaY: number, deltaMode: number): number {
  return clamp(Math.exp(-normalizePreviewWheelDelta(deltaY, deltaMode) * WHEEL_ZOOM_SENSITIVITY), 0.5, 2);
}

/** One axis of a zoom, in pixels. */
interface AnchoredAxis {
  /** From the viewport's leading edge. */
  pointerOffset: number;
  newScale: number;
  /** Where the content starts in the scrolled area. */
  contentOffset?: number;
  maxScrollOffset?: number;
}

/** The scroll offset at which a point of the content, given at scale 1, lies under the pointer. */
export function resolveAnchoredPreviewScrollOffsetFromCoordinate(
  axis: AnchoredAxis & { coordinate: number },
): number {
  const { coordinate, pointerOffset, newScale, contentOffset = 0, maxScrollOffset = Infinity } = axis;
  return clamp(coordinate * newScale + contentOffset - pointerOffset, 0, maxScrollOffset);
}

/** The scroll offset at which the point under the pointer stays there. */
export function resolveAnchoredPreviewScrollOffset(
  axis: AnchoredAxis & { scrollOffset: number; oldScale: number },
): number {
  const { scrollOffset, pointerOffset, oldScale, contentOffset = 0 } = axis;
  const coordinate = (scrollOffset + pointerOffset - contentOffset) / oldScale;
  return resolveAnchoredPreviewScrollOffsetFromCoordinate({ ...axis, coordinate });
}

type ScrollSizes = Record<'scrollWidth' | 'clientWidth' | 'scrollHeight' | 'clientHeight', number>;

export function hasScrollableOverflow({
  scrollWidth,
  clientWidth,
  scrollHeight,
  clientHeight,
}: ScrollSizes): boolean {
  return scrollWidth > clientWidth + 1 || scrollHeight > clientHeight + 1;
}
