import { sum } from '@tovrel/shared/util/statistics.ts';
import type { LayoutViewport } from './geometry.ts';
import {
  type LayoutNode,
  type LayoutTree,
  normalizeSizes,
  type PanelKind,
  type SplitNode,
} from './LayoutTree.ts';

/** The composer's footer: padding 24, profile selector 160, gap 8, queue button 28, gap 8, run actions 63; border 1. */
const CHAT_PANEL_MIN_WIDTH_PX = 292;
/** On a tall screen a chat keeps at least one of this many rows. */
const CHAT_GRID_TOTAL_ROWS = 24;
/** In percentage points. A child that is held just above its minimum passes the strict test despite rounding. */
const MIN_SIZE_PERCENTAGE_EPSILON = 0.000001;

export interface PanelMinSize {
  minWidthPx: number;
  minHeightPx: number;
}

const PANEL_MIN_SIZES: Record<PanelKind, PanelMinSize> = {
  chat: { minWidthPx: CHAT_PANEL_MIN_WIDTH_PX, minHeightPx: 100 },
  terminal: { minWidthPx: 160, minHeightPx: 90 },
  filesystem: { minWidthPx: 160, minHeightPx: 90 },
  fileEditor: { minWidthPx: 160, minHeightPx: 90 },
  monitor: { minWidthPx: 170, minHeightPx: 120 },
  listPanel: { minWidthPx: 128, minHeightPx: 120 },
};

export function getPanelMinSize(kind: PanelKind, viewportHeight: number): PanelMinSize {
  const least = PANEL_MIN_SIZES[kind];
  if (kind !== 'chat') return least;
  return {
    ...least,
    minHeightPx: Math.max(least.minHeightPx, Math.floor(viewportHeight / CHAT_GRID_TOTAL_ROWS)),
  };
}

export function computeNodeMinSize(node: LayoutNode, viewportHeight: number): PanelMinSize {
  if (node.type === 'panel') return getPanelMinSize(node.panel.kind, viewportHeight);
  const children = node.children.map((child) => computeNodeMinSize(child, viewportHeight));
  const widths = children.map(({ minWidthPx }) => minWidthPx);
  const heights = children.map(({ minHeightPx }) => minHeightPx);
  return node.direction === 'horizontal'
    ? { minWidthPx: sum(widths), minHeightPx: Math.max(...heights) }
    : { minWidthPx: Math.max(...widths), minHeightPx: sum(heights) };
}

/** The least share of each child of a split of this size; together they can exceed 100. */
export function computeChildMinSizePercentages(
  split: SplitNode,
  size: LayoutViewport,
  viewportHeight: number,
): number[] {
  const isRow = split.direction === 'horizontal';
  const extent = isRow ? size.width : size.height;
  return split.children.map((child) => {
    const { minWidthPx, minHeightPx } = computeNodeMinSize(child, viewportHeight);
    return extent > 0 ? ((isRow ? minWidthPx : minHeightPx) / extent) * 100 : 0;
  });
}

/** Raises each size to its minimum, at the cost of the others by the room that they have above theirs. */
export function clampSplitSizesToChildMinSizePercentages(
  sizes: readonly number[],
  minPercentages: readonly number[],
): number[] {
  const floors = minPercentages.map(toFloor);
  if (sum(floors) >= 100) return normalizeSizes(floors, floors.length);
  const raised = normalizeSizes(sizes, floors.length).map((size, index) => Math.max(size, floors[index]));
  const excess = sum(raised) - 100;
  if (excess <= 0) return raised;
  const room = raised.map((size, index) => size - floors[index]);
  return raised.map((size, index) => size - (excess * room[index]) / sum(room));
}

/** The tree with its panels at their least sizes or above, as far as the window has the room, at the cost of the others. */
export function raiseToMinimumSizes(tree: LayoutTree, viewport: LayoutViewport): LayoutTree {
  const raise = (node: LayoutNode, size: LayoutViewport): LayoutNode => {
    if (node.type === 'panel') return node;
    const extent = node.direction === 'horizontal' ? 'width' : 'height';
    const minimums = computeChildMinSizePercentages(node, size, viewport.height);
    const sizes = clampSplitSizesToChildMinSizePercentages(node.sizes, minimums);
    const children = node.children.map((child, index) =>
      raise(child, { ...size, [extent]: (size[extent] * sizes[index]) / 100 }),
    );
    return { ...node, sizes, children };
  };
  return { ...tree, root: raise(tree.root, viewport) };
}

/**
 * The sizes after the divider behind child `index` has moved by `delta` percentage points. The children in its
 * way give room one after the other, each down to its minimum.
 */
export function moveDivider(
  sizes: readonly number[],
  minPercentages: readonly number[],
  index: number,
  delta: number,
): number[] {
  const moved = [...sizes];
  const [growing, step] = delta > 0 ? [index, 1] : [index + 1, -1];
  let wanted = Math.abs(delta);
  for (let giving = growing + step; giving >= 0 && giving < sizes.length; giving += step) {
    const given = Math.min(wanted, Math.max(0, sizes[giving] - toFloor(minPercentages[giving])));
    moved[giving] -= given;
    moved[growing] += given;
    wanted -= given;
  }
  return moved;
}

function toFloor(minPercentage: number): number {
  return minPercentage > 0 ? Math.min(100, minPercentage + MIN_SIZE_PERCENTAGE_EPSILON) : 0;
}
