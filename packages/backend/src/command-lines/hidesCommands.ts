import type { SyntaxNode } from 'unbash';
import { meetsPattern, type NodePatterns } from './findNodes.ts';
import { givenValues } from './givenValues.ts';
import { isMisread } from './isMisread.ts';

/** Builtins and tests that take numbers, lists or names of variables. */
const TAKES_VALUES =
  /^(break|continue|declare|exit|export|getopts|integer|let|local|print|printf|read|readonly|repeat|return|set|shift|typeset|unset|vared|wait|-([vRt]|eq|ne|l[te]|g[te]))$/;

const RUNS_UNSEEN: NodePatterns = {
  // To zsh, its brackets may hold commands, unless they offer a choice.
  ExtendedGlob: /^.\((?![\w.*?-]+(\|[\w.*?-]+)+\)$)/,
  // The flags of zsh, by which the value runs.
  Unknown: /^/,
  // The target is expanded twice, so that quotes hide nothing.
  Redirect: /^[<>]&.*[$`'"\\]/s,
  // The value is another variable's name, or a prompt.
  ParameterExpansion: /^\$\{!(?!\w+([*@]|\[[*@]\])\}$)|@P\}$/,
};

/** Into no process, and nowhere where the next command reads it. */
const INTO_FILE: NodePatterns = { Redirect: /^>>?(?![>(|&]|\W*dev\W[fs])/ };

/** Whether a text of the line may run that stands nowhere as a command. Only who wants that writes such a line. */
export function hidesCommands(nodes: readonly SyntaxNode[]): boolean {
  // Where a value is taken for a number, a name or a list, the shell runs the substitutions in its brackets. Any text
  // of the line can become such a value, but for what only goes into a file.
  const filed = new Set(nodes.flatMap(findFiledTexts));
  const text = nodes.map((node) => (filed.has(node) ? '' : ownText(node))).join('');
  const holdsCode = /`|\$[({]/.test(text) && /\[|(^|[^$])\(/.test(text);
  return (
    nodes.some((node) => isMisread(node) || meetsPattern(node, RUNS_UNSEEN)) ||
    (holdsCode && nodes.some(takesValue))
  );
}

/** The here-documents of `cat > FILE` and the like. */
function findFiledTexts(node: SyntaxNode): SyntaxNode[] {
  if (node.type !== 'Command' || !/^(cat|sudo|tee)$/.test(node.name?.text ?? '')) return [];
  if (!node.redirects.some((part) => meetsPattern(part, INTO_FILE) && !part.descriptor)) return [];
  const bodies = node.redirects.flatMap((part) => (part.type === 'HereDoc' ? [part.body] : []));
  return bodies.flatMap((body) => [body, ...(body.parts ?? [])]);
}

function takesValue(node: SyntaxNode): boolean {
  if (/^(Arithmetic(Expansion|Command|For)|ArrayValue|FileDescriptorVariable|Slice)$/.test(node.type))
    return true;
  // The variable may have been declared as a number.
  if (('index' in node && node.index) || givenValues(node).some((text) => /[$`]/.test(text))) return true;
  return TAKES_VALUES.test(node.type === 'Word' ? node.value : 'operator' in node ? node.operator : '');
}

/** The text that the node itself holds, as the shell takes it. */
function ownText(node: SyntaxNode): string {
  if ('parts' in node && node.parts) return node.type === 'Glob' ? '[' : '';
  if (node.type === 'HereDocBody') return node.text;
  return 'value' in node && typeof node.value === 'string' && node.value !== '[' ? node.value : '';
}
