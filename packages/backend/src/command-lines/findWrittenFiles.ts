import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { findProgram } from './programs.ts';
import { unquote } from './unquote.ts';

/** The nodes that write into files, by the files' names: the directory may change in between. */
export function findWrittenFiles(root: SyntaxNode): Map<string, Set<SyntaxNode>> {
  const files = new Map<string, Set<SyntaxNode>>();
  for (const node of findNodes(root)) {
    const writers = node.type === 'Pipeline' ? node.commands : [node];
    for (const name of writers.flatMap(findTargets).map(fileName))
      files.set(name, (files.get(name) ?? new Set()).add(node));
  }
  return files;
}

export const fileName = (path: string) => path.replace(/^.*\//s, '');

function findTargets(node: SyntaxNode): string[] {
  if (node.type !== 'Command' && node.type !== 'Redirected') return [];
  const targets = node.redirects.flatMap((part) =>
    part.type === 'Redirect' && part.operator.includes('>') && part.target ? unquote(part.target) : [],
  );
  const words = node.type === 'Command' ? [node.name ?? [], ...node.args].flat().map(unquote) : [];
  return words.some((word) => findProgram([word]).traits.has('writes')) ? [...targets, ...words] : targets;
}
