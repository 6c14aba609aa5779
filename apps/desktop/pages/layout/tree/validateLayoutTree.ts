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

const SIZE_REASONS = ['panel-width-limit:', 'panel-height-limit:', 'chat-height-limit:'];

/** The first fault of a tree. Before the workspace is measured only the counts are tested. */
export function validateLayoutTree(tree: LayoutTree, viewport: LayoutViewport): LayoutValidation {
  const reason = findFault(tree, viewport);
  return reason ? { valid: false, reason } : { valid: true };
}

/** True for a tree that is valid, or whose only fault is that the window is too small for it. */
export function canApplyRestoredTree(tree: LayoutTree, viewport: LayoutViewport): boolean {
  const reason = findFault(tree, viewport);
  return !reason || SIZE_REASONS.some((start) => reason.startsWith(start));
}

function findFault(tree: LayoutTree, viewport: LayoutViewport): string | null {
  const panels = listPanels(tree);
  if (panels.length > MAX_LAYOUT_PANELS) return 'panel-count-limit';
  const crowded = findCrowdedSplit(tree.root);
  if (crowded) return `split-children-limit:${crowded.id}`;
  const { panelRects } = computeLayoutGeometry(tree, viewport);
  for (const { panel } of panels) {
    const rect = panelRects.get(panel.id);
    if (!rect) continue;
    const { minWidthPx, minHeightPx } = getPanelMinSize(panel.kind, viewport.height);
    if (rect.width < minWidthPx) return `panel-width-limit:${panel.id}`;
    if (rect.height < minHeightPx)
      return `${panel.kind === 'chat' ? 'chat' : 'panel'}-height-limit:${panel.id}`;
  }
  return null;
}

function findCrowdedSplit(node: LayoutNode): SplitNode | undefined {
  if (node.type === 'panel') return undefined;
  if (node.children.length > MAX_LAYOUT_SPLIT_CHILDREN) return node;
  return node.children.map(findCrowdedSplit).findLast(Boolean);
}
