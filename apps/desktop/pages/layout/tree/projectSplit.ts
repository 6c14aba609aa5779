import type { SplitPlacement } from './dropDirection.ts';
import type { LayoutViewport } from './geometry.ts';
import {
  type LayoutTree,
  listPanelIdsOfKind,
  PANEL_KIND_META_REGISTRY,
  type PanelKind,
} from './LayoutTree.ts';
import { splitPanelWithPanelId } from './treeOperations.ts';
import { validateLayoutTree } from './validateLayoutTree.ts';

/** The new panel of a tree that is only measured. No real panel bears this id. */
export const PREVIEW_PANEL_ID = '__layout-preview-panel__';

/** The tree with a new panel of `kind` beside the target; null when a limit or a minimum size forbids it. */
export function projectSplit(
  { tree, viewport }: { tree: LayoutTree; viewport: LayoutViewport },
  targetPanelId: string,
  kind: PanelKind,
  placement: SplitPlacement,
  newPanelId = PREVIEW_PANEL_ID,
): LayoutTree | null {
  const { maxPanels = Infinity } = PANEL_KIND_META_REGISTRY[kind];
  if (listPanelIdsOfKind(tree, kind).length >= maxPanels) return null;
  const split = splitPanelWithPanelId(tree, targetPanelId, { id: newPanelId, kind }, placement);
  return split !== tree && validateLayoutTree(split, viewport, tree).valid ? split : null;
}
