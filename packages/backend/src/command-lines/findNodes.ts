import { forEachChild, type SyntaxNode } from 'unbash';

/** The node and all that it holds, in the order of the text, but for nodes of the types `left` and what these hold. */
export function findNodes(node: SyntaxNode, left?: RegExp, nodes: SyntaxNode[] = []): SyntaxNode[] {
  nodes.push(node);
  forEachChild(node, (child) => {
    if (!left?.test(child.type)) findNodes(child, left, nodes);
  });
  return nodes;
}
