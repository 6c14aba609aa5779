import { forEachChild, type SyntaxNode } from 'unbash';

/** The node and all that it holds, in the order of the text, but for nodes of the types `left` and what these hold. */
export function findNodes(node: SyntaxNode, left?: RegExp, nodes: SyntaxNode[] = []): SyntaxNode[] {
  nodes.push(node);
  forEachChild(node, (child) => {
    if (!left?.test(child.type)) findNodes(child, left, nodes);
  });
  return nodes;
}

/** What is looked for in the text of nodes, by their types. */
export type NodePatterns = { [Type in SyntaxNode['type']]?: RegExp };

export function meetsPattern(node: SyntaxNode, patterns: NodePatterns): boolean {
  const ownText = 'text' in node ? node.text : '';
  const text = node.type === 'Redirect' ? node.operator + (node.target?.text ?? '') : ownText;
  return patterns[node.type]?.test(text) ?? false;
}
