import { forEachChild, parse, type SyntaxNode } from 'unbash';

/** In these a "#" is a letter. */
const TEXT = /^(?:Word|ArithmeticWord|Assignment|HereDocDelimiter|HereDocBody)$/;
/** These hold commands or lines of words within a text. */
const CODE = /^(?:CommandExpansion|ProcessSubstitution|ArrayValue)$/;

/**
 * Patterns of zsh such as "(#i)*.txt", which the parser takes for a comment, and here-documents whose last line would be
 * one.
 */
const MISREAD = /\(#|(?<!<)<<-?\s*['"\\]*#/;

/**
 * A command of `sh` without its comments, which an interactive zsh or csh takes for arguments. Where it cannot be read for
 * sure, it stays as it is.
 */
export function withoutComments(command: string): string {
  if (!command.includes('#') || MISREAD.test(command)) return command;
  const script = parse(command);
  if (script.errors) return command;
  /** Where a comment that begins at a letter ends at the latest; 0 for those of a text. */
  const ends = new Uint32Array(command.length).fill(command.length);
  markTexts(script, ends);
  let code = '';
  let next = 0;
  for (
    let start = command.indexOf('#');
    start >= 0;
    start = command.indexOf('#', Math.max(start + 1, next))
  ) {
    const end = ends[start]!;
    if (end === 0) continue;
    const lineEnd = command.indexOf('\n', start);
    code += command.slice(next, start);
    next = lineEnd < 0 ? end : Math.min(lineEnd, end);
  }
  return code + command.slice(next);
}

function markTexts(node: SyntaxNode, ends: Uint32Array): void {
  // The places within nested backticks are those of another text.
  const isEscaped = node.type === 'CommandExpansion' && node.script?.source !== undefined;
  if (isEscaped || TEXT.test(node.type)) ends.fill(0, node.pos, node.end);
  else if (CODE.test(node.type)) ends.fill(node.end - 1, node.pos, node.end);
  if (!isEscaped) forEachChild(node, (child) => markTexts(child, ends));
}
