import { forEachChild, type ParameterExpansionPart, type SyntaxNode } from 'unbash';
import { isDecisiveFile } from './decisiveFiles.ts';

/** What the shell runs in a text that it reads once more. */
const SUBSTITUTION = /`|\$[({]/;

/** The shell runs the values of these variables, or runs them in the place of a command. */
const EXECUTED = /^(PROMPT_COMMAND|PS[0-4]|BASH_ENV|BASH_ALIASES|BASH_CMDS)\b/;

const ARITHMETIC = /^(Arithmetic(Expansion|Command|For)|ArrayValue|FileDescriptorVariable|Slice)$/;

/** Builtins and tests that take numbers, lists or names of variables. */
const TAKES_VALUES =
  /^(break|continue|declare|exit|export|getopts|integer|let|local|print|printf|read|readonly|repeat|return|set|shift|typeset|unset|vared|wait|-([vRt]|eq|ne|l[te]|g[te]))$/;

/** Whether the shell may run something, at once or later, that stands nowhere in the line as a command. */
export function hidesCommands(line: SyntaxNode): boolean {
  const nodes: SyntaxNode[] = [];
  let isUnquoted = false;
  const visit = (node: SyntaxNode, areQuotesLetters: boolean): void => {
    nodes.push(node);
    const isQuoted = node.type === 'SingleQuoted' || node.type === 'AnsiCQuoted';
    isUnquoted ||= isQuoted && areQuotesLetters && SUBSTITUTION.test(node.value);
    // Within double quotes, an expansion may take single ones for letters too.
    const isText = areQuotesLetters || ARITHMETIC.test(node.type) || /^(HereDocBody|Param)/.test(node.type);
    forEachChild(node, (child) => {
      const isCommand = child.type === 'Script' || child.type === 'CompoundList';
      visit(child, !isCommand && (isText || ('index' in node && node.index === child)));
    });
  };
  visit(line, false);
  const texts = nodes.map(ownText).join('');
  // Where a value is taken for a number, a name or a list, the shell runs the substitutions in its brackets. Any text
  // of the line can become such a value.
  const holdsCode = SUBSTITUTION.test(texts) && /\[|(^|[^$])\(/.test(texts);
  return isUnquoted || nodes.some(runsUnseen) || (holdsCode && nodes.some(takesValue));
}

function takesValue(node: SyntaxNode): boolean {
  if (ARITHMETIC.test(node.type) || ('index' in node && node.index)) return true;
  // The variable may have been declared as a number.
  const given = node.type === 'Assignment' ? [node] : 'wordlist' in node ? (node.wordlist ?? []) : [];
  if (given.some(({ text }) => /[$`]/.test(text))) return true;
  return TAKES_VALUES.test(node.type === 'Word' ? node.value : 'operator' in node ? node.operator : '');
}

/** The text that the node itself holds, as the shell takes it. */
function ownText(node: SyntaxNode): string {
  if ('parts' in node && node.parts) return node.type === 'Glob' ? '[' : '';
  if (node.type === 'HereDocBody') return node.text;
  return 'value' in node && typeof node.value === 'string' && node.value !== '[' ? node.value : '';
}

function runsUnseen(node: SyntaxNode): boolean {
  switch (node.type) {
    case 'Script':
      // At a fault the shell gives up a typed line, and reads the next one as if it stood alone.
      return Boolean(node.errors?.length);
    case 'CommandExpansion':
      // The shell looks for the end of arithmetic first, in which a here-document is none.
      return node.text.startsWith('$((');
    case 'Subshell':
      return node.body.commands[0]?.command.type === 'Subshell' && node.body.pos === node.pos + 1;
    case 'HereDoc':
      // Without its end it takes what comes next, even from outside its substitution.
      return node.closing === undefined;
    case 'Assignment':
      return EXECUTED.test(node.name);
    case 'For':
    case 'Select':
      return node.name.value === 'PATH' || EXECUTED.test(node.name.value);
    case 'Command':
      return TAKES_VALUES.test(node.name?.value ?? '') && node.args.some(({ text }) => EXECUTED.test(text));
    case 'Literal':
    case 'Word':
      // `{name[subscript]}` before a redirection is computed. Behind the brackets of a list or of a subscript with
      // blanks the word goes on.
      return (
        /^\{\w+\[.*\]\}$/s.test(node.text) ||
        (!('parts' in node && node.parts) && /`|[$<>]\(|\$\{/.test(node.text.replaceAll(/\\./gs, '')))
      );
    case 'Redirect':
      // The target is expanded twice, so that quotes hide nothing, and ends behind a first "-".
      if (node.operator.endsWith('&')) return /^-.|[$`'"\\]/s.test(node.target?.text ?? '');
      return node.operator !== '<' && isDecisiveFile(node.target?.value ?? '');
  }
  return node.type === 'ParameterExpansion' && runsValue(node);
}

function runsValue({ operation, parameter, prefix, index, text }: ParameterExpansionPart): boolean {
  const listsNames = operation ? operation.type === 'Names' : /^[@*]$/.test(index?.value ?? '');
  const isIndirect = prefix === '!' && !listsNames;
  const assigns = operation?.type === 'Default' && operation.operator.endsWith('=');
  // As a prompt, or by the flags of zsh, the value is expanded once more.
  const isPrompt = operation?.type === 'Transform' && operation.operand.value === 'P';
  const hasFlags = operation?.type === 'Unknown';
  // Within double quotes, quotes in an expansion hide neither a brace from zsh nor a substitution from bash.
  const isBare = /'.*\}|\$["']+[({]/s.test(text.slice(0, -1));
  // A slash in a substitution does not end the pattern that holds it.
  const isSplit = operation?.type === 'Replace' && /`|[$<>]\(/.test(operation.pattern.text);
  return isIndirect || isPrompt || hasFlags || isBare || isSplit || (assigns && EXECUTED.test(parameter));
}
