import type { Node } from 'web-tree-sitter';
import { isMisread } from './hereDocuments.ts';

/** Whether bash may run something at this node that the grammar does not show. */
type Doubt = (node: Node, source: string) => boolean;

const PLAIN_ARITHMETIC = /^[\d\s+\-*/%()<>=!&|^~?:,;]*$/;
/** The shell runs what these hold, sooner or later. */
const EXECUTED_VARIABLE = /^(PROMPT_COMMAND|PS[0-4]|BASH_ENV|ENV)\b/;
/** `{name[subscript]}>file` keeps the descriptor, and computes the subscript although the grammar sees a plain word. */
const COMPUTED_DESCRIPTOR = /\]\}[<>]/;
/** What can hide a command in a line that the grammar fails on: an unquoted here-document, zsh's expansion flags. */
const HIDING_PLACE = /(?<!<)<<(?!<|-?[ \t]*(['"])[\w.-]+\1[\s;])|\$\{\(/;
/** Quoted as a whole or not at all, and without anything that would end the word. */
const PLAIN_DELIMITER = /^(?:'[^'$]+'|"[^"\\$]+"|\\?[^'"\\$`;&|<>()]+)$/;

const hasLineBreak = (text: string) => text.replaceAll(/\\./gs, '').includes('\n');

/**
 * The grammar reads on over a line break where the next line begins with a backslash, and over a separator after a
 * fault; and it ends a word at a continued line.
 */
const spansCommands: Doubt = ({ children }, source) =>
  children.some((child, index) => {
    if (child.isError && /[;&|]/.test(child.text)) return true;
    const gap = index > 0 ? source.slice(children[index - 1].endIndex, child.startIndex) : '';
    return hasLineBreak(gap) || /^(\\\n)+$/.test(gap);
  });

/** Bash evaluates the value of every name in arithmetic, and runs the substitutions in a subscript there. */
const isComputed = (text: string) => !PLAIN_ARITHMETIC.test(text);

const DOUBTS: Record<string, Doubt> = {
  command: spansCommands,
  declaration_command: spansCommands,
  unset_command: spansCommands,
  // The shell expands the target of `>&` twice, so that quotes hide nothing there.
  file_redirect: (node, source) =>
    spansCommands(node, source) ||
    (/^[^<>]*[<>]&/.test(node.text) && /['\\]/.test(node.childForFieldName('destination')?.text ?? '')),
  herestring_redirect: spansCommands,
  redirected_statement: spansCommands,
  concatenation: spansCommands,
  // Outside a case the shell refuses the line, and runs the lines below it as if they stood alone.
  ';;': ({ parent }) => parent?.type !== 'case_item',
  // It also reads on behind empty backquotes and behind a lone dollar sign.
  '``': () => true,
  simple_expansion: ({ text }) => /^\$[\s\\]/.test(text.trimStart()),
  word: ({ text, parent }) => parent?.type !== 'expansion' && hasLineBreak(text),
  comment({ startIndex }, source) {
    if (startIndex === 0) return false;
    let backslashes = 0;
    while (source[startIndex - 2 - backslashes] === '\\') backslashes++;
    return backslashes % 2 === 1 || !/[ \t\n;&|(]/.test(source[startIndex - 1]);
  },
  // The grammar takes an escaped backslash and the closing quote for an escaped quote.
  ansi_c_string: ({ text }) => !/^\$'(?:[^'\\]|\\.)*'$/s.test(text),
  // The grammar joins neighbouring backquotes, and lets quotes and comments hide the closing one.
  command_substitution: ({ text }) =>
    (text.trimStart().startsWith('`') && text.split('`').length > 3) || /^\$\(\(.*\)\)$/s.test(text),
  heredoc_start: ({ text, endIndex }, source) =>
    !PLAIN_DELIMITER.test(text) || /[^\s;&|<>()]/.test(source.charAt(endIndex)),
  heredoc_redirect: isMisread,
  expansion(node) {
    const { text } = node;
    const opened = text.match(/[$<>]\(/g)?.length ?? 0;
    const seen = node.descendantsOfType([
      'command_substitution',
      'process_substitution',
      'arithmetic_expansion',
    ]);
    const range = /^\$\{\w+:(?![-=+?])(.*)\}$/s.exec(text)?.[1] ?? '';
    const assigns = EXECUTED_VARIABLE.test(text.slice('${'.length)) && text.includes('=');
    // To the shell the first closing brace ends it, also where the text before has opened one.
    const holdsBrace = /[^$\\]\{/.test(text);
    // Within double quotes some shells take single quotes for letters, so that a brace among them ends it.
    const quotesBrace = text
      .split("'")
      .slice(1, -1)
      .some((part) => part.includes('}'));
    const isIndirect = /^\$\{!(?!\w+\[[@*]\]\}|\})/.test(text);
    return (
      opened > seen.length ||
      holdsBrace ||
      quotesBrace ||
      assigns ||
      isIndirect ||
      text.endsWith('@P}') ||
      isComputed(range)
    );
  },
  arithmetic_expansion: ({ text }) => isComputed(text.replace(/^\$\[(.*)\]$|^\$/s, '$1')),
  // To the shell a brace begins a group only when a blank follows.
  compound_statement: ({ text }) => /^\{\S/.test(text) || (text.startsWith('((') && isComputed(text)),
  c_style_for_statement: (node, source) =>
    isComputed(source.slice(node.startIndex + 'for'.length, node.childForFieldName('body')?.startIndex)),
  subscript: (node) => isComputed(node.childForFieldName('index')?.text.replace(/^@$/, '') ?? ''),
  // A test takes its operands for arithmetic, or for names with subscripts.
  test_command: ({ text }) => /\w\[[^\]]*(\$\(|`)/.test(text),
  variable_assignment: ({ text }) => EXECUTED_VARIABLE.test(text),
  for_statement(node) {
    const name = node.childForFieldName('variable')?.text ?? '';
    return name === 'PATH' || EXECUTED_VARIABLE.test(name);
  },
  regex: ({ text }) => text.includes('`'),
};

/** Nobody writes more, and finding the node at each costs a walk along its siblings. */
const MAX_ESCAPED_BLANKS = 1000;

/** Whether the grammar passes over an escaped blank or a byte order mark, which to the shell is part of a word. */
function skipsLetters(root: Node, source: string): boolean {
  const places = [...source.matchAll(/\\[ \t]|\ufeff/g)];
  if (places.length > MAX_ESCAPED_BLANKS) return true;
  return places.some(({ index }) => {
    const node = root.descendantForIndex(index, index + 1);
    return node !== null && node.childCount > 0 && node.type !== 'heredoc_body';
  });
}

/** Whether the line holds a place that bash reads otherwise than the grammar, or evaluates a second time. */
export function isDoubtful(root: Node, source: string): boolean {
  if (
    COMPUTED_DESCRIPTOR.test(source) ||
    skipsLetters(root, source) ||
    (root.hasError && HIDING_PLACE.test(source))
  )
    return true;
  return root.descendantsOfType(Object.keys(DOUBTS)).some((node) => DOUBTS[node.type](node, source));
}
