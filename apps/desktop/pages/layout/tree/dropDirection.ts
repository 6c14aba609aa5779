import type { LayoutRect } from './geometry.ts';
import type { SplitDirection, SplitPosition } from './LayoutTree.ts';

export type DropEdge = 'left' | 'right' | 'top' | 'bottom';
export type DropDirection = DropEdge | 'center';

export interface SplitPlacement {
  direction: SplitDirection;
  position: SplitPosition;
}

const PLACEMENTS: Record<DropEdge, SplitPlacement> = {
  left: { direction: 'horizontal', position: 'before' },
  right: { direction: 'horizontal', position: 'after' },
  top: { direction: 'vertical', position: 'before' },
  bottom: { direction: 'vertical', position: 'after' },
};

/** The centre of a panel is its middle 30 %, both ways. */
const CENTER_FROM = 0.35;
const CENTER_TO = 0.65;

export function toSplitPlacement(edge: DropEdge): SplitPlacement {
  return PLACEMENTS[edge];
}

/** The zone of `rect` that the pointer is in; null outside. */
export function determineDropDirection(
  rect: LayoutRect,
  clientX: number,
  clientY: number,
): DropDirection | null {
  const { width, height } = rect;
  const x = clientX - rect.left;
  const y = clientY - rect.top;
  if (x < 0 || y < 0 || x > width || y > height) return null;
  const isCentral = (offset: number, extent: number) =>
    offset >= CENTER_FROM * extent && offset <= CENTER_TO * extent;
  if (isCentral(x, width) && isCentral(y, height)) return 'center';
  return nearestEdge({ top: y / height, bottom: 1 - y / height, left: x / width, right: 1 - x / width });
}

/** A panel from another window always goes beside the target: from its centre, to the edge nearest in pixels. */
export function resolveExternalPanelDropDirection(rect: LayoutRect, x: number, y: number): DropEdge {
  const direction = determineDropDirection(rect, x, y);
  if (direction && direction !== 'center') return direction;
  return nearestEdge({
    left: Math.abs(x - rect.left),
    right: Math.abs(rect.left + rect.width - x),
    top: Math.abs(y - rect.top),
    bottom: Math.abs(rect.top + rect.height - y),
  });
}

/** Of equal distances the one written first wins. */
function nearestEdge(distances: Record<DropEdge, number>): DropEdge {
  const edges = Object.keys(distances) as DropEdge[];
  return edges.reduce((nearest, edge) => (distances[edge] < distances[nearest] ? edge : nearest));
}
