import type { SyntaxNode } from 'unbash';
import { findNodes, meetsPattern, type NodePatterns } from './findNodes.ts';

// What the parser takes for something else than the shell does. Each case can go when the parser has learnt it.

const SUBSTITUTION = /`|[$<>]\(|\$\{/;

const MISREAD: NodePatterns = {
  // The shell looks for the end of arithmetic first, in which a here-document is none.
  CommandExpansion: /^\$\(\(/,
  // A descriptor is closed by the first "-", behind which the next word begins.
  Redirect: /^[<>]&-./s,
  // `{name[subscript]}` before a redirection is computed.
  Word: /^\{\w+\[.*\]\}$/s,
  // Within double quotes, quotes in an expansion hide neither a brace from zsh nor a substitution from bash.
  ParameterExpansion: /'.*\}.|\$["']+[({]/s,
};

/** In all these, single quotes may be letters too. */
const TAKES_QUOTES = /^(Arithmetic(Expansion|Command|For)|ArrayValue|HereDocBody|ParameterExpansion)$/;

/** Whether the shell may run something in the very node that the parser has taken for text. */
export function isMisread(node: SyntaxNode): boolean {
  if (node.type === 'Subshell')
    return node.body.commands[0]?.command.type === 'Subshell' && node.body.pos === node.pos + 1;
  // A slash in a substitution does not end the pattern that holds it.
  if (node.type === 'Replace') return SUBSTITUTION.test(node.pattern.text);
  const quoting = node.type === 'Assignment' ? node.index : TAKES_QUOTES.test(node.type) && node;
  return meetsPattern(node, MISREAD) || (quoting && quotesSubstitution(quoting)) || false;
}

function quotesSubstitution(root: SyntaxNode): boolean {
  return findNodes(root, /^(Script|CompoundList)$/).some(
    (node) => (node.type === 'SingleQuoted' || node.type === 'AnsiCQuoted') && SUBSTITUTION.test(node.value),
  );
}
