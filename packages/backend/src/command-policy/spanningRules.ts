import { tidyBlanks } from '../command-lines/findStatements.ts';
import { rulePattern } from './rulePattern.ts';

/** Names more than the words of one command, or has blanks that none has. */
const SPANS = /[|&;<>]|^\s|\s$|\s\s/;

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
