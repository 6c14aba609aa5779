import { forEachChild, type SyntaxNode } from 'unbash';

// What the parser takes for something else than the shell does. Each case can go when the parser has learnt it.

const SUBSTITUTION = /`|[$<>]\(|\$\{/;

/** Whether the shell may run something in the very node that the parser has taken for text. */
export function isMisread(node: SyntaxNode): boolean {
  switch (node.type) {
    case 'CommandExpansion':
      // The shell looks for the end of arithmetic first, in which a here-document is none.
      return node.text.startsWith('$((');
    case 'Subshell':
      return node.body.commands[0]?.command.type === 'Subshell' && node.body.pos === node.pos + 1;
    case 'HereDoc':
      // Without its end it takes what comes next, even from outside its substitution.
      return node.closing === undefined;
    case 'Redirect':
      // A descriptor is closed by the first "-", behind which the next word begins.
      return node.operator.endsWith('&') && /^-./s.test(node.target?.text ?? '');
    case 'Literal':
    case 'Word':
      // `{name[subscript]}` before a redirection is computed. Behind the brackets of a list or of a subscript with
      // blanks the word goes on.
      if (/^\{\w+\[.*\]\}$/s.test(node.text)) return true;
      return !('parts' in node && node.parts) && SUBSTITUTION.test(node.text.replaceAll(/\\./gs, ''));
    case 'Replace':
      // A slash in a substitution does not end the pattern that holds it.
      return SUBSTITUTION.test(node.pattern.text);
    case 'ParameterExpansion':
      // Within double quotes, quotes in an expansion hide neither a brace from zsh nor a substitution from bash.
      return /'.*\}.|\$["']+[({]/s.test(node.text) || quotesSubstitution(node);
    case 'Assignment':
      return node.index !== undefined && quotesSubstitution(node.index);
  }
  // In all these, single quotes may be letters too.
  return (
    /^(Arithmetic(Expansion|Command|For)|ArrayValue|HereDocBody)$/.test(node.type) && quotesSubstitution(node)
  );
}

function quotesSubstitution(node: SyntaxNode): boolean {
  if (node.type === 'SingleQuoted' || node.type === 'AnsiCQuoted') return SUBSTITUTION.test(node.value);
  let isFound = false;
  forEachChild(node, (child) => {
    isFound ||= !/^(Script|CompoundList)$/.test(child.type) && quotesSubstitution(child);
  });
  return isFound;
}
