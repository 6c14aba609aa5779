import { computedStruct, makeAutoObservable } from 'mobx';
import { type DropDirection, type DropEdge, toSplitPlacement } from '../tree/dropDirection.ts';
import { computeLayoutGeometry, type LayoutRect, type LayoutViewport } from '../tree/geometry.ts';
import { type LayoutTree, type PanelKind, supportsTabs } from '../tree/LayoutTree.ts';
import { PREVIEW_PANEL_ID, projectSplit } from '../tree/projectSplit.ts';
import type { TabAnchor } from '../tree/tabBindings.ts';
import { findPanelNode, movePanel } from '../tree/treeOperations.ts';
import { validateLayoutTree } from '../tree/validateLayoutTree.ts';

export interface DraggedTab {
  tabId: string;
  kind: PanelKind;
  sourcePanelId: string;
}

/** What is being dragged: a tab, a panel of this window, or a panel that another window still holds. */
export type Dragged =
  | { type: 'tab'; tab: DraggedTab }
  | { type: 'panel'; panelId: string }
  | { type: 'externalPanel'; kind: PanelKind };

export interface DropTarget {
  panelId: string;
  direction: DropDirection;
  /** The place in the panel's tab strip; only with "center". */
  reorder?: TabAnchor;
}

interface LiveLayout {
  readonly tree: LayoutTree;
  readonly viewport: LayoutViewport;
  applyTree(tree: LayoutTree): boolean;
  commitTabDrop(tab: DraggedTab, target: DropTarget): void;
}

/** The drag in progress over the workspace. It knows nothing of pointer events. */
export class LayoutDrag {
  dragged: Dragged | null = null;
  dropTarget: DropTarget | null = null;
  readonly #live: LiveLayout;

  constructor(live: LiveLayout) {
    this.#live = live;
    makeAutoObservable(this, { dropPreviewRect: computedStruct }, { deep: false, autoBind: true });
  }

  get isDragging(): boolean {
    return this.dragged !== null;
  }

  /** Where the dragged thing would land; null where it cannot, and where a tab strip shows its own mark. */
  get dropPreviewRect(): LayoutRect | null {
    const { dragged, dropTarget } = this;
    if (!dragged || !dropTarget) return null;
    const { tree, viewport } = this.#live;
    const { panelId, direction, reorder } = dropTarget;
    if (dragged.type === 'panel') {
      const moved = movePanel(tree, dragged.panelId, panelId, direction);
      const isPossible = moved !== tree && validateLayoutTree(moved, viewport, tree).valid;
      return isPossible ? this.#rectOf(moved, dragged.panelId) : null;
    }
    const kind = dragged.type === 'tab' ? dragged.tab.kind : dragged.kind;
    if (direction !== 'center')
      return this.#rectOf(this.#project(kind, panelId, direction), PREVIEW_PANEL_ID);
    const joinsPanel = dragged.type === 'tab' && !reorder && this.canAcceptTabDrop(kind, dropTarget);
    return joinsPanel ? this.#rectOf(tree, panelId) : null;
  }

  startDragging(dragged: Dragged): void {
    this.dragged = dragged;
    this.dropTarget = null;
  }

  setDropTarget(target: DropTarget | null): void {
    this.dropTarget = target;
  }

  /** A tab joins a panel of its own kind, or opens one beside a panel of any kind. */
  canAcceptTabDrop(kind: PanelKind, { panelId, direction }: DropTarget): boolean {
    if (!supportsTabs(kind)) return false;
    if (direction === 'center') return findPanelNode(this.#live.tree, panelId)?.panel.kind === kind;
    return this.#project(kind, panelId, direction) !== null;
  }

  /** A panel from another window is never merged into or exchanged with one of this window. */
  canAcceptExternalPanelDrop(kind: PanelKind, { panelId, direction }: DropTarget): boolean {
    return direction !== 'center' && this.#project(kind, panelId, direction) !== null;
  }

  /** A panel from another window is not dropped here: whoever holds its contents imports it. */
  commitDragging(): void {
    const { dragged, dropTarget } = this;
    this.clearDragging();
    if (!dropTarget) return;
    if (dragged?.type === 'tab') this.#live.commitTabDrop(dragged.tab, dropTarget);
    if (dragged?.type === 'panel') {
      this.#live.applyTree(
        movePanel(this.#live.tree, dragged.panelId, dropTarget.panelId, dropTarget.direction),
      );
    }
  }

  clearDragging(): void {
    this.dragged = null;
    this.dropTarget = null;
  }

  #project(kind: PanelKind, panelId: string, edge: DropEdge): LayoutTree | null {
    return projectSplit(this.#live, panelId, kind, toSplitPlacement(edge));
  }

  #rectOf(tree: LayoutTree | null, panelId: string): LayoutRect | null {
    return (tree && computeLayoutGeometry(tree, this.#live.viewport).panelRects.get(panelId)) ?? null;
  }
}
