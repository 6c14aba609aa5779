import {
  bindTabs,
  createPanelNode,
  createSplitNode,
  isPanelKind,
  type LayoutNode,
  type LayoutTree,
} from '../../pages/layout/tree/LayoutTree.ts';

/** A panel by its id: "chat" and "chat2" are chat panels; an id that names no kind is a terminal panel. */
type Sketch = string | LayoutNode;

export const row = (children: Sketch[], sizes?: number[]) =>
  createSplitNode('horizontal', children.map(toNode), sizes);
export const column = (children: Sketch[], sizes?: number[]) =>
  createSplitNode('vertical', children.map(toNode), sizes);

export function treeOf(root: Sketch, tabs: Record<string, string[]> = {}): LayoutTree {
  const panelTabs = Object.fromEntries(Object.entries(tabs).map(([id, tabIds]) => [id, bindTabs(tabIds)]));
  return { schemaVersion: 2, root: toNode(root), panelTabs };
}

/** A tree in one line, with its shares: "row(A 20, column(B 50, C 50) 80)". */
export function outline(node: LayoutNode, name: 'id' | 'kind' = 'id'): string {
  if (node.type === 'panel') return node.panel[name];
  const children = node.children.map(
    (child, index) => `${outline(child, name)} ${Number(node.sizes[index].toFixed(2))}`,
  );
  return `${node.direction === 'horizontal' ? 'row' : 'column'}(${children.join(', ')})`;
}

function toNode(sketch: Sketch): LayoutNode {
  if (typeof sketch !== 'string') return sketch;
  const kind = sketch.replace(/\d+$/, '');
  return createPanelNode(isPanelKind(kind) ? kind : 'terminal', sketch);
}
