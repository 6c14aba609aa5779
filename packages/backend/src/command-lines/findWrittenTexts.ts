import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { findTexts } from './findTexts.ts';
import { unquote } from './unquote.ts';

/** What the nodes write into a file of this name, as far as it stands there. The directory may change in between. */
export function findWrittenTexts(root: SyntaxNode, file: string): string[] {
  const name = nameOf(file);
  const writes = (node: SyntaxNode) => findFiles(node).some((other) => nameOf(other) === name);
  return findNodes(root).flatMap((node) => {
    const isWriting = writes(node) || (node.type === 'Pipeline' && node.commands.some(writes));
    return isWriting ? findTexts(node) : [];
  });
}

const nameOf = (path: string) => path.replace(/^.*\//s, '');

function findFiles(node: SyntaxNode): string[] {
  if (node.type !== 'Command' && node.type !== 'Redirected') return [];
  const files = node.redirects.flatMap((part) =>
    part.type === 'Redirect' && part.operator.includes('>') && part.target ? unquote(part.target) : [],
  );
  const words = node.type === 'Command' ? [...(node.name ? [node.name] : []), ...node.args].map(unquote) : [];
  return words.includes('tee') ? [...files, ...words] : files;
}
