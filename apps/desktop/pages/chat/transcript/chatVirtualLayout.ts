import type { ChatRenderItem } from './chatRenderItems.ts';

const CHAT_MESSAGE_LIST_BOTTOM_PADDING = 20;
const DEFAULT_CHAT_MESSAGE_ROW_HEIGHT = 140;
export const DEFAULT_CHAT_MESSAGE_OVERSCAN_PX = 600;
/** No row that is really drawn is this low; a hidden panel reports 0 for all. */
export const EMPTY_ROW_HEIGHT = 24;

/** Where each row stands, in px. */
export interface ChatVirtualLayout {
  items: readonly ChatRenderItem[];
  offsets: Int32Array;
  heights: Int32Array;
  totalHeight: number;
}

/** `endIndex` is exclusive. */
export interface ChatVirtualRange {
  startIndex: number;
  endIndex: number;
}

function normalizeRowHeight(height: number): number {
  return Number.isFinite(height) && height > EMPTY_ROW_HEIGHT
    ? Math.ceil(height)
    : DEFAULT_CHAT_MESSAGE_ROW_HEIGHT;
}

export function buildChatVirtualLayout(
  items: readonly ChatRenderItem[],
  measuredHeights: ReadonlyMap<string, number>,
): ChatVirtualLayout {
  const heights = new Int32Array(items.length);
  for (let index = 0; index < items.length; index++) {
    heights[index] = normalizeRowHeight(measuredHeights.get(items[index].id) ?? items[index].estimatedHeight);
  }
  return stackRows(items, heights);
}

/** The same rows with a few new heights, by index: scrolling measures a row a frame, and must not look all others up. */
export function resizeChatRows(
  layout: ChatVirtualLayout,
  changes: ReadonlyMap<number, number>,
): ChatVirtualLayout {
  if (changes.size === 0) return layout;
  const heights = layout.heights.slice();
  for (const [index, height] of changes) heights[index] = height;
  return stackRows(layout.items, heights);
}

function stackRows(items: readonly ChatRenderItem[], heights: Int32Array): ChatVirtualLayout {
  const offsets = new Int32Array(heights.length);
  let bottom = 0;
  for (let index = 0; index < heights.length; index++) {
    offsets[index] = bottom;
    bottom += heights[index];
  }
  return { items, offsets, heights, totalHeight: bottom + CHAT_MESSAGE_LIST_BOTTOM_PADDING };
}

/** The first index at which `holds`, which holds from there on; `length` when there is none. */
function bisect(length: number, holds: (index: number) => boolean): number {
  let [low, high] = [0, length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (holds(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}

function findFirstIndexWithBottomAfter({ offsets, heights }: ChatVirtualLayout, boundary: number): number {
  return bisect(offsets.length, (index) => offsets[index] + heights[index] > boundary);
}

function findFirstIndexStartingAfter({ offsets }: ChatVirtualLayout, boundary: number): number {
  return bisect(offsets.length, (index) => offsets[index] >= boundary);
}

/** The rows to mount; never none while there are any. */
export function resolveChatVirtualRange(
  layout: ChatVirtualLayout,
  scrollTop: number,
  viewportHeight: number,
  overscanPx = DEFAULT_CHAT_MESSAGE_OVERSCAN_PX,
): ChatVirtualRange {
  const count = layout.items.length;
  if (count === 0 || viewportHeight <= 0) return { startIndex: 0, endIndex: 0 };
  const startIndex = Math.min(findFirstIndexWithBottomAfter(layout, scrollTop - overscanPx), count - 1);
  const end = findFirstIndexStartingAfter(layout, scrollTop + viewportHeight + overscanPx);
  return { startIndex, endIndex: Math.max(end, startIndex + 1) };
}

/** How far the view must move for its top row to stay where it is, whatever grew, came or went above it. */
export function resolveChatScrollAnchorAdjustment(
  before: ChatVirtualLayout,
  after: ChatVirtualLayout,
  indexAfter: ReadonlyMap<string, number>,
  scrollTop: number,
): number {
  for (let index = findFirstIndexWithBottomAfter(before, scrollTop); index < before.items.length; index++) {
    const moved = indexAfter.get(before.items[index].id);
    if (moved !== undefined) return after.offsets[moved] - before.offsets[index];
  }
  return 0;
}

function hasChatRenderItemLayoutChange(before: ChatRenderItem, after: ChatRenderItem): boolean {
  return (
    before.kind !== after.kind ||
    before.estimatedHeight !== after.estimatedHeight ||
    before.mergeWithPreviousAssistant !== after.mergeWithPreviousAssistant ||
    before.showAssistantRoleLabel !== after.showAssistantRoleLabel ||
    before.showAssistantGroupCopy !== after.showAssistantGroupCopy
  );
}

/**
 * The indexes of the rows that stay mounted, and so measured, even far from the view: those that stream or did until
 * now, those that have changed their shape, and the last one of a running session.
 */
export function resolveChatRestlessItems(
  items: readonly ChatRenderItem[],
  previousOf: (id: string) => ChatRenderItem | undefined,
  isThinking: boolean,
): number[] {
  const restless: number[] = [];
  for (let index = 0; index < items.length; index++) {
    const item = items[index];
    const before = previousOf(item.id);
    const hasChanged = before && (before.streaming || hasChatRenderItemLayoutChange(before, item));
    if (item.streaming || hasChanged || (isThinking && index === items.length - 1)) restless.push(index);
  }
  return restless;
}
