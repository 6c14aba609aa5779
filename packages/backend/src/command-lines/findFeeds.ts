import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';

const SUBSTITUTION = /^(CommandExpansion|ProcessSubstitution)$/;
/** The brackets of one. */
const BRACKETS = /^[$<]?[(`]\s*|\s*[)`]$/g;

/**
 * What a shell runs if the command starts one that reads what is printed, as `a | sh` and `a | bash`: to a rule,
 * `a | sudo /bin/bash -s`, `sh -c "$(a)"` and `bash <(a)` are the same.
 */
export function findFeeds(command: SyntaxNode, parent: SyntaxNode | undefined, line: string): string[] {
  const piped = parent?.type === 'Pipeline' ? parent.commands.filter(({ pos }) => pos < command.pos) : [];
  const parts = findNodes(command).filter(({ type }) => SUBSTITUTION.test(type));
  const texts = [
    ...piped.slice(-1).map(({ end }) => line.slice(piped[0]!.pos, end)),
    ...parts.map(({ pos, end }) => line.slice(pos, end)),
  ].map((text) => text.replaceAll(BRACKETS, ''));
  return texts.flatMap((text) => [`${text} | sh`, `${text} | bash`]);
}
