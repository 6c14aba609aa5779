import { forEachChild, type ParameterExpansionPart, type SyntaxNode } from 'unbash';

/** What the shell runs in a text that it reads once more. */
const SUBSTITUTION = /`|\$[({]/;

/** The shell runs the values of these, or runs them in the place of a command. */
const EXECUTED_VARIABLE = /^(PROMPT_COMMAND|PS[0-4]|BASH_ENV|ENV|BASH_ALIASES|BASH_CMDS)\b/;

const ARITHMETIC = /^(Arithmetic(Expansion|Command|For)|ArrayValue|FileDescriptorVariable|Slice)$/;

/** Builtins and tests that take numbers or names of variables. */
const TAKES_NAMES =
  /^(break|continue|declare|exit|export|getopts|integer|let|local|print|printf|read|repeat|return|set|shift|typeset|unset|vared|wait|-([vRt]|eq|ne|l[te]|g[te]))$/;

/** Whether the shell may run something, at once or later, that stands nowhere in the line as a command. */
export function hidesCommands(line: SyntaxNode): boolean {
  let isHiding = false;
  let takesValues = false;
  let texts = '';
  const visit = (node: SyntaxNode, isArithmetic: boolean): void => {
    const text = ownText(node);
    texts += text;
    // Quotes hide nothing in arithmetic and subscripts.
    isHiding ||= runsUnseen(node) || (isArithmetic && SUBSTITUTION.test(text));
    takesValues ||= isArithmetic || takesValue(node);
    forEachChild(node, (child) => {
      const isSubscript = 'index' in node && node.index === child;
      const isCommand = child.type === 'Script' || child.type === 'CompoundList';
      visit(child, !isCommand && (isArithmetic || isSubscript || ARITHMETIC.test(node.type)));
    });
  };
  visit(line, false);
  // Where a value is taken for a number or a name, the shell runs the substitutions in its subscript. Any text of the
  // line can become such a value.
  return isHiding || (takesValues && texts.includes('[') && SUBSTITUTION.test(texts));
}

function takesValue(node: SyntaxNode): boolean {
  // The variable may have been declared as a number.
  if (node.type === 'Assignment') return /[$`]/.test(node.text);
  return TAKES_NAMES.test(node.type === 'Word' ? node.value : 'operator' in node ? node.operator : '');
}

/** The text that the node itself holds, as the shell takes it. */
function ownText(node: SyntaxNode): string {
  if (node.type === 'HereDocBody' && !node.parts) return node.text;
  const isLeaf = 'value' in node && typeof node.value === 'string' && !('parts' in node && node.parts);
  return isLeaf && node.value !== '[' ? node.value : '';
}

function runsUnseen(node: SyntaxNode): boolean {
  switch (node.type) {
    case 'Script':
      // At a fault the shell gives up a typed line, and reads the next one as if it stood alone.
      return node.errors !== undefined && node.errors.length > 0;
    case 'HereDoc':
      // Without its end it takes what comes next, even from outside its substitution.
      return node.closing === undefined;
    case 'Assignment':
      return EXECUTED_VARIABLE.test(node.name);
    case 'For':
    case 'Select':
      return node.name.value === 'PATH' || EXECUTED_VARIABLE.test(node.name.value);
    case 'Command':
      return (
        TAKES_NAMES.test(node.name?.value ?? '') && node.args.some(({ text }) => EXECUTED_VARIABLE.test(text))
      );
    case 'Word':
      // Before a redirection this names a variable for the descriptor, and the shell computes its subscript.
      return /^\{\w+\[.*\]\}$/s.test(node.text);
    case 'Redirect':
      // The target is expanded twice, so that quotes hide nothing, and ends behind a first "-".
      return node.operator.endsWith('&') && /^-.|[$`'"\\]/s.test(node.target?.text ?? '');
    case 'ParameterExpansion':
      return runsValue(node);
    default:
      return false;
  }
}

function runsValue({ operation, parameter, prefix, index, text }: ParameterExpansionPart): boolean {
  const listsNames = operation ? operation.type === 'Names' : /^[@*]$/.test(index?.value ?? '');
  const isIndirect = prefix === '!' && !listsNames;
  const assigns = operation?.type === 'Default' && operation.operator.endsWith('=');
  const isPrompt = operation?.type === 'Transform' && operation.operand.value === 'P';
  // The flags of zsh can ask for a second expansion, and single quotes within double quotes hide no brace from it.
  const isForZsh = operation?.type === 'Unknown' || /'.*\}/s.test(text.slice(0, -1));
  return isIndirect || isPrompt || isForZsh || (assigns && EXECUTED_VARIABLE.test(parameter));
}
