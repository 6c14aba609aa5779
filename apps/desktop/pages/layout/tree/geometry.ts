import type { LayoutNode, LayoutTree } from './LayoutTree.ts';

/** The size of the workspace in px. */
export interface LayoutViewport {
  width: number;
  height: number;
}

/** In px, from the workspace's top left corner. */
export interface LayoutRect extends LayoutViewport {
  left: number;
  top: number;
}

export interface LayoutGeometry {
  nodeRects: Map<string, LayoutRect>;
  panelRects: Map<string, LayoutRect>;
}

/** Of a workspace that has not been measured yet. */
export const DEFAULT_VIEWPORT: LayoutViewport = { width: 0, height: 0 };

export function isMeasured({ width, height }: LayoutViewport): boolean {
  return width > 0 && height > 0;
}

/** The children of a split tile it exactly: nothing is rounded, and dividers take no room. */
export function computeLayoutGeometry(tree: LayoutTree, viewport: LayoutViewport): LayoutGeometry {
  const geometry: LayoutGeometry = { nodeRects: new Map(), panelRects: new Map() };
  if (isMeasured(viewport)) layOut(tree.root, { left: 0, top: 0, ...viewport }, geometry);
  return geometry;
}

function layOut(node: LayoutNode, rect: LayoutRect, geometry: LayoutGeometry): void {
  geometry.nodeRects.set(node.id, rect);
  if (node.type === 'panel') {
    geometry.panelRects.set(node.panel.id, rect);
    return;
  }
  const [start, extent] =
    node.direction === 'horizontal' ? (['left', 'width'] as const) : (['top', 'height'] as const);
  let offset = rect[start];
  node.children.forEach((child, index) => {
    const span = (rect[extent] * node.sizes[index]) / 100;
    layOut(child, { ...rect, [start]: offset, [extent]: span }, geometry);
    offset += span;
  });
}

/** Rounds the edges, not the sizes, so that neighbours still meet and their lines are sharp. */
export function snapToPixels(rect: LayoutRect): LayoutRect {
  const left = Math.round(rect.left);
  const top = Math.round(rect.top);
  return {
    left,
    top,
    width: Math.round(rect.left + rect.width) - left,
    height: Math.round(rect.top + rect.height) - top,
  };
}
