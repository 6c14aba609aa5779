import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';
import { findProgram, readerOf, UNKNOWN } from './programs.ts';
import { findInner, readCommand } from './readCommand.ts';
import { PRINTED, unquote } from './unquote.ts';

const SUBSTITUTION = /^(CommandExpansion|ProcessSubstitution)$/;
/** The brackets of one. */
const BRACKETS = /^[$<]?[(`]\s*|\s*[)`]$/g;

/**
 * What the node prints for a shell to run, as `a | sh` and `a | bash`: to a rule, `a | sudo /bin/bash -s`, `sh -c "$(a)"` and
 * `bash <(a)` are the same.
 */
export function findFeeds(node: SyntaxNode, line: string): string[] {
  const commands = node.type === 'Pipeline' ? node.commands : [];
  const reader = commands.findIndex(isFed);
  const piped = reader > 0 ? [{ pos: commands[0]!.pos, end: commands[reader - 1]!.end }] : [];
  const parts = node.type === 'Command' ? findNodes(node).filter(({ type }) => SUBSTITUTION.test(type)) : [];
  const printed = isFed(node) ? parts : piped;
  const texts = printed.map(({ pos, end }) => line.slice(pos, end).replaceAll(BRACKETS, ''));
  return texts.flatMap((text) => [`${text} | sh`, `${text} | bash`]);
}

/** Whether a shell that the node starts runs what is printed. */
function isFed(node: SyntaxNode): boolean {
  const words = node.type === 'Command' && node.name ? [node.name, ...node.args].map(unquote) : [];
  return words.length > 0 && findProgram(words) !== UNKNOWN && runsPrinted(words);
}

const runsPrinted = (command: readonly string[]): boolean =>
  !readerOf(findProgram(command)) &&
  findInner(readCommand(command)).some(
    ({ run }) => run === PRINTED || (typeof run !== 'string' && runsPrinted(run)),
  );
