import { forEachChild, type SyntaxNode } from 'unbash';

const STATEMENT = /^(Script|Statement|AndOr|Pipeline|Command|Redirected)$/;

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
