import { forEachChild, type SyntaxNode } from 'unbash';
import { rulePattern } from './rulePattern.ts';

/** Names more than the words of one command, or has blanks that none has. */
const SPANS = /[|&;<>]|^\s|\s$|\s\s/;

const STATEMENT = /^(Script|Statement|AndOr|Pipeline|Command|Redirected)$/;

/**
 * Whether one of the rules that name several commands or a redirection, such as `curl * | sh`, covers a text. Only a ban may
 * be met in this way, since a star in its middle spans whatever stands there.
 */
export function meetsSpanningRule(
  findTexts: () => readonly string[],
  rules: readonly string[],
  ignoresCase: boolean,
): boolean {
  const spanning = rules.filter((rule) => SPANS.test(rule));
  if (spanning.length === 0) return false;
  const patterns = spanning.map((rule) => rulePattern(tidyBlanks(rule), ignoresCase));
  return findTexts().some((text) => patterns.some((pattern) => pattern.test(text)));
}

/** Each statement of the line and each part of one, as written. */
export function findStatements(script: SyntaxNode, line: string): string[] {
  const texts = new Set<string>();
  const visit = (node: SyntaxNode): void => {
    if (STATEMENT.test(node.type)) texts.add(tidyBlanks(line.slice(node.pos, node.end)));
    forEachChild(node, visit);
  };
  visit(script);
  return [...texts];
}

/** Blanks make no difference around operators, nor how many there are. */
export function tidyBlanks(text: string): string {
  return text.trim().replaceAll(/\s*([|&;<>]+)\s*|\s+/g, (_, operator = ' ') => operator);
}
