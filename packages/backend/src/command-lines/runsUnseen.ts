import type { SyntaxNode } from 'unbash';
import { findNodes } from './findNodes.ts';

/** What may run although it stands in a text: what the parser takes for one, and what the shell reads once more. */
const RUNS_UNSEEN: { [Type in SyntaxNode['type']]?: RegExp } = {
  // The shell looks for the end of arithmetic first, in which a here-document is none.
  CommandExpansion: /^\$\(\(/,
  // To zsh, its brackets may hold commands, unless they offer a choice.
  ExtendedGlob: /^.\((?![\w.*?-]+(\|[\w.*?-]+)+\)$)/,
  // A redirection ends the word, and so the pattern.
  Glob: /[<>]/,
  // Behind a blank in a bracket, the parser takes a substitution for text: `ls[ $(touch x)]`.
  Literal: /(?<!\\)(`|\$[({])/,
  // Within double quotes, quotes hide neither a brace from zsh nor a substitution from bash. The value may also be the name
  // of another variable, or a prompt.
  ParameterExpansion: /'.*\}.|\$["']+[({]|^\$\{!(?!\w+([*@]|\[[*@]\])\}$)|@P\}$/s,
  // A descriptor is closed by the first "-", behind which the next word begins. Other targets are expanded twice.
  Redirect: /^[<>]&(-.|.*[$`'"\\])/s,
  // The flags of zsh, by which the value runs.
  Unknown: /^/,
  // `{name[subscript]}` before a redirection is computed.
  Word: /^\{\w+\[.*\]\}$/s,
};

const SUBSTITUTION = /`|[$<>]\(|\$\{/;

/** In all these, single quotes may be letters too. */
const TAKES_QUOTES = /^(Arithmetic(Expansion|Command|For)|ArrayValue|HereDocBody|ParameterExpansion)$/;

/** Whether the shell may run something in the very node that stands nowhere as a command. */
export function runsUnseen(node: SyntaxNode): boolean {
  // At a fault the shell gives up a typed line, and reads the next one as if it stood alone. A text without its end takes
  // what is typed next, too.
  if ('errors' in node && node.errors?.length) return true;
  if (node.type === 'HereDoc') return !node.closing;
  if (node.type === 'Subshell')
    return node.body.commands[0]?.command.type === 'Subshell' && node.body.pos === node.pos + 1;
  // A slash in a substitution does not end the pattern that holds it.
  if (node.type === 'Replace') return SUBSTITUTION.test(node.pattern.text);
  const quoting = node.type === 'Assignment' ? node.index : TAKES_QUOTES.test(node.type) && node;
  if (quoting && quotesSubstitution(quoting)) return true;
  const ownText = 'text' in node ? node.text : '';
  const text = node.type === 'Redirect' ? node.operator + (node.target?.text ?? '') : ownText;
  return RUNS_UNSEEN[node.type]?.test(text) ?? false;
}

function quotesSubstitution(root: SyntaxNode): boolean {
  return findNodes(root, /^(Script|CompoundList)$/).some(
    (node) => (node.type === 'SingleQuoted' || node.type === 'AnsiCQuoted') && SUBSTITUTION.test(node.value),
  );
}
