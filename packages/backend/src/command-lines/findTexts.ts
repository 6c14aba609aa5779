import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { unquote } from './unquote.ts';

/** The texts that the node hands on, as far as they stand in it: here-documents, here-strings and what is printed. */
export function findTexts(root: SyntaxNode): string[] {
  return findNodes(root).flatMap((node) => {
    if (node.type === 'HereDoc') return node.body.text;
    if (node.type === 'HereString' && node.target) return unquote(node.target);
    if (node.type !== 'Command') return [];
    const words = node.args.map(unquote);
    const text = words.join(' ');
    const program = node.name?.value;
    if (program === 'echo') return text.replace(/^(-[neE]+ )+/, '').replaceAll('\\n', '\n');
    // Its format makes one line of several words, or a line of each.
    if (program === 'printf') return [text, ...words].map((line) => line.replaceAll('\\n', '\n'));
    // Nobody knows what other programs make of their words, and a shell runs no comment.
    return `# ${text.replaceAll('\n', ' ')}`;
  });
}
