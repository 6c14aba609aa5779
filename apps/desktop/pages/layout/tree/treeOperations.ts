// Each operation answers the given tree itself when it does not apply.
import { type DropDirection, type SplitPlacement, toSplitPlacement } from './dropDirection.ts';
import {
  createPanelNode,
  createSplitNode,
  getFirstPanelId,
  getPanelCount,
  type LayoutNode,
  type LayoutTree,
  listPanels,
  MAX_LAYOUT_PANELS,
  MAX_LAYOUT_SPLIT_CHILDREN,
  normalizeSizes,
  type Panel,
  type PanelNode,
  type SplitNode,
} from './LayoutTree.ts';

/**
 * Answers the node object that stands in the tree, not a copy. The operations below find parents
 * and replace nodes by identity, so a node has to come from the tree that is being changed.
 */
export function findPanelNode(tree: LayoutTree, panelId: string): PanelNode | undefined {
  return listPanels(tree).find(({ panel }) => panel.id === panelId);
}

/**
 * The search includes the given node itself. The id of a panel node finds nothing, as only splits
 * are tested.
 */
export function findSplitNodeById(node: LayoutNode, splitId: string): SplitNode | undefined {
  return findSplit(node, ({ id }) => id === splitId);
}

/**
 * The sizes are relative and are fitted to the number of children: [1, 1] for a split of three
 * ends as three equal shares.
 */
export function setSplitSizes(tree: LayoutTree, splitId: string, sizes: readonly number[]): LayoutTree {
  const split = findSplitNodeById(tree.root, splitId);
  if (!split) return tree;
  const resized = { ...split, sizes: normalizeSizes(sizes, split.children.length) };
  return { ...tree, root: replaceNode(tree.root, split, resized) };
}

/** Puts a new, focused panel beside the target. */
export function splitPanelWithPanelId(
  tree: LayoutTree,
  targetPanelId: string,
  { id, kind }: Panel,
  placement: SplitPlacement,
): LayoutTree {
  const target = findPanelNode(tree, targetPanelId);
  if (!target || getPanelCount(tree) >= MAX_LAYOUT_PANELS) return tree;
  const root = insertRelativeToPanel(tree.root, target, createPanelNode(kind, id), placement);
  return { ...tree, root, focusedPanelId: id };
}

/** The last panel is never removed. */
export function removePanel(tree: LayoutTree, panelId: string): LayoutTree {
  const node = findPanelNode(tree, panelId);
  if (!node || node === tree.root) return tree;
  const smaller = { ...tree, root: detachPanelNode(tree.root, node) };
  // The next focus is read from the smaller tree, where the removed panel can no longer be chosen.
  return tree.focusedPanelId === panelId ? { ...smaller, focusedPanelId: getFirstPanelId(smaller) } : smaller;
}

/** The panels change places; the places keep their node ids and shares. */
export function swapPanels(tree: LayoutTree, panelAId: string, panelBId: string): LayoutTree {
  const a = findPanelNode(tree, panelAId);
  const b = findPanelNode(tree, panelBId);
  if (!a || !b || a === b) return tree;
  // After this step both nodes hold B's panel, so a lookup by panel id would be ambiguous. The
  // second replacement still works because it looks for the node object `b`, which the first one
  // left untouched.
  const halfSwapped = replaceNode(tree.root, a, { ...a, panel: b.panel });
  return { ...tree, root: replaceNode(halfSwapped, b, { ...b, panel: a.panel }), focusedPanelId: panelAId };
}

export function movePanel(
  tree: LayoutTree,
  panelId: string,
  targetPanelId: string,
  direction: DropDirection,
): LayoutTree {
  if (direction === 'center') return swapPanels(tree, panelId, targetPanelId);
  const moved = findPanelNode(tree, panelId);
  const target = findPanelNode(tree, targetPanelId);
  if (!moved || !target || moved === target) return tree;
  // Detaching comes first, so that the target halves the share it has grown to, and a full split
  // regains a place for a move among its own children. `target` can still be found in `rest`,
  // since panel nodes are carried over uncopied.
  const rest = detachPanelNode(tree.root, moved);
  const root = insertRelativeToPanel(rest, target, moved, toSplitPlacement(direction));
  return { ...tree, root, focusedPanelId: panelId };
}

/** The siblings share the freed room by their sizes; a last sibling takes its parent's place. */
function detachPanelNode(root: LayoutNode, node: PanelNode): LayoutNode {
  const parent = findParent(root, node);
  if (!parent) return root;
  const index = parent.children.indexOf(node);
  const children = parent.children.toSpliced(index, 1);
  const sizes = normalizeSizes(parent.sizes.toSpliced(index, 1), children.length);
  // The remaining child takes over the share that its parent had one level up: in column(X 40,
  // row(A, B) 60), removing B gives column(X 40, A 60). A split that moves up this way is not
  // merged into a parent of the same direction.
  return replaceNode(root, parent, children.length === 1 ? children[0] : { ...parent, children, sizes });
}

/** The new node gets half of the target's room: as its sibling where the parent allows, else in a new split. */
function insertRelativeToPanel(
  root: LayoutNode,
  target: PanelNode,
  node: PanelNode,
  { direction, position }: SplitPlacement,
): LayoutNode {
  const pair = position === 'before' ? [node, target] : [target, node];
  const parent = findParent(root, target);
  // A target that is the root has no parent, so it also ends up here and the new split becomes the
  // root. Otherwise the new split inherits the target's place and share, and the siblings keep
  // theirs.
  if (parent?.direction !== direction || parent.children.length >= MAX_LAYOUT_SPLIT_CHILDREN) {
    return replaceNode(root, target, createSplitNode(direction, pair));
  }
  const index = parent.children.indexOf(target);
  // Two halves add up to the old share, so the sum stays the same without normalizing: 30 becomes
  // 15 and 15.
  const half = parent.sizes[index] / 2;
  const children = parent.children.toSpliced(index, 1, ...pair);
  return replaceNode(root, parent, {
    ...parent,
    children,
    sizes: parent.sizes.toSpliced(index, 1, half, half),
  });
}

/** Copies only the splits on the way down to `old`. */
function replaceNode(node: LayoutNode, old: LayoutNode, replacement: LayoutNode): LayoutNode {
  if (node === old) return replacement;
  if (node.type === 'panel') return node;
  const children = node.children.map((child) => replaceNode(child, old, replacement));
  // A branch without `old` comes back as the same object, so unchanged parts keep their identity
  // for later lookups. If `old` is nowhere in the tree, the root itself is returned.
  return children.every((child, index) => child === node.children[index]) ? node : { ...node, children };
}

/**
 * Undefined for the root, and for a node object that is not in this tree, even if its id is.
 */
function findParent(root: LayoutNode, node: LayoutNode): SplitNode | undefined {
  return findSplit(root, ({ children }) => children.includes(node));
}

/**
 * A split is tested before its descendants, and among branches the leftmost match wins.
 */
function findSplit(node: LayoutNode, matches: (split: SplitNode) => boolean): SplitNode | undefined {
  if (node.type === 'panel') return undefined;
  if (matches(node)) return node;
  return node.children.map((child) => findSplit(child, matches)).find(Boolean);
}
