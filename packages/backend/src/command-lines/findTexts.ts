import { forEachChild, type SyntaxNode } from 'unbash';
import { unquote } from './unquote.ts';

/** The texts that the node hands on, as far as they stand in it: here-documents, here-strings and what is printed. */
export function findTexts(node: SyntaxNode): string[] {
  const texts: string[] = [];
  if (node.type === 'HereDoc') texts.push(node.body.text);
  if (node.type === 'HereString' && node.target) texts.push(unquote(node.target));
  if (node.type === 'Command') texts.push(...findPrinted(node.name?.value, node.args.map(unquote)));
  forEachChild(node, (child) => texts.push(...findTexts(child)));
  return texts;
}

function findPrinted(program: string | undefined, words: string[]): string[] {
  const text = words.join(' ');
  if (program === 'echo') return [text.replace(/^(-[neE]+ )+/, '').replaceAll('\\n', '\n')];
  // Its format makes one line of several words, or a line of each.
  if (program === 'printf') return [text, ...words].map((line) => line.replaceAll('\\n', '\n'));
  // Nobody knows what other programs make of their words, and a shell runs no comment.
  return [`# ${text.replaceAll('\n', ' ')}`];
}
