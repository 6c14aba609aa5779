import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { findProgram } from './programs.ts';
import { unquote } from './unquote.ts';

/** The texts that the node hands on, as far as they stand in it: here-documents, here-strings and what is printed. */
export function findTexts(root: SyntaxNode): string[] {
  return findNodes(root).flatMap((node) => {
    if (node.type === 'HereDoc') return node.body.text;
    if (node.type === 'HereString' && node.target) return unquote(node.target);
    if (node.type !== 'Command' || !node.name) return [];
    const words = node.args.map(unquote);
    const text = words.join(' ');
    // Nobody knows what other programs make of their words, and a shell runs no comment.
    if (!findProgram([node.name.value]).traits.has('prints')) return `# ${text.replaceAll('\n', ' ')}`;
    // Words may become one line, or a line each.
    return [text.replace(/^(-\w+ )+/, ''), ...words].map((line) => line.replaceAll('\\n', '\n'));
  });
}
