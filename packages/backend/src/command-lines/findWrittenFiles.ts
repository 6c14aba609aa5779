import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { findTexts } from './findTexts.ts';
import { findProgram } from './programs.ts';
import { unquote } from './unquote.ts';

/** What the nodes write into files, as far as it stands there, by the files' names: the directory may change in between. */
export function findWrittenFiles(root: SyntaxNode): Map<string, string[]> {
  const files = new Map<string, string[]>();
  for (const node of findNodes(root)) {
    const writers = node.type === 'Pipeline' ? node.commands : [node];
    for (const path of writers.flatMap(findTargets)) {
      const name = fileName(path);
      files.set(name, [...(files.get(name) ?? []), ...findTexts(node)]);
    }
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
  return words.some((word) => findProgram([word]).traits.has('copies')) ? [...targets, ...words] : targets;
}
