import { computeLayoutGeometry, type LayoutViewport } from './geometry.ts';
import {
  type LayoutNode,
  type LayoutTree,
  listPanels,
  MAX_LAYOUT_PANELS,
  MAX_LAYOUT_SPLIT_CHILDREN,
  type SplitNode,
} from './LayoutTree.ts';
import { getPanelMinSize } from './minimumSizes.ts';

export type LayoutValidation = { valid: true } | { valid: false; reason: string };

const ROUNDING_PX = 0.01;

const SIZE_REASONS = ['panel-width-limit:', 'panel-height-limit:', 'chat-height-limit:'];

/**
 * The first fault of a tree; before the workspace is measured only the counts are tested. Of the tree that it shall
 * replace, the panels may have been too small already: only what gets smaller still is a fault then.
 */
export function validateLayoutTree(
  tree: LayoutTree,
  viewport: LayoutViewport,
  replaced?: LayoutTree,
): LayoutValidation {
  const reason = findFault(tree, viewport, replaced);
  return reason ? { valid: false, reason } : { valid: true };
}

/** True for a tree that is valid, or whose only fault is that the window is too small for it. */
export function canApplyRestoredTree(tree: LayoutTree, viewport: LayoutViewport): boolean {
  const reason = findFault(tree, viewport);
  return !reason || SIZE_REASONS.some((start) => reason.startsWith(start));
}

function findFault(tree: LayoutTree, viewport: LayoutViewport, replaced?: LayoutTree): string | null {
  const panels = listPanels(tree);
  if (panels.length > MAX_LAYOUT_PANELS) return 'panel-count-limit';
  const crowded = findCrowdedSplit(tree.root);
  if (crowded) return `split-children-limit:${crowded.id}`;
  const { panelRects } = computeLayoutGeometry(tree, viewport);
  const earlierRects = replaced && computeLayoutGeometry(replaced, viewport).panelRects;
  for (const { panel } of panels) {
    const rect = panelRects.get(panel.id);
    if (!rect) continue;
    const { minWidthPx, minHeightPx } = getPanelMinSize(panel.kind, viewport.height);
    const earlier = earlierRects?.get(panel.id);
    if (rect.width < Math.min(minWidthPx, shrunk(earlier?.width))) return `panel-width-limit:${panel.id}`;
    if (rect.height < Math.min(minHeightPx, shrunk(earlier?.height)))
      return `${panel.kind === 'chat' ? 'chat' : 'panel'}-height-limit:${panel.id}`;
  }
  return null;
}

/** Less than this is smaller than before, and no matter of rounding. */
function shrunk(earlierPx = Infinity): number {
  return earlierPx - ROUNDING_PX;
}

function findCrowdedSplit(node: LayoutNode): SplitNode | undefined {
  if (node.type === 'panel') return undefined;
  if (node.children.length > MAX_LAYOUT_SPLIT_CHILDREN) return node;
  return node.children.map(findCrowdedSplit).findLast(Boolean);
}
