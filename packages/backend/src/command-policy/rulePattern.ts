/**
 * Matches the whole texts that the rule covers. `*` stands for any run of characters, `?` for exactly one, and a rule that
 * ends in a space and `*` also covers the text before that space alone. Nothing is escaped.
 */
export function rulePattern(rule: string, ignoresCase = false): RegExp {
  const coversName = rule.endsWith(' *');
  const pieces = (coversName ? rule.slice(0, -2) : rule).split('*').map(toPattern);
  const [first, last] = [pieces.shift(), pieces.pop()];
  // Each piece is taken as far left as it can stand: if any placement matches, this one does. What is found ahead and
  // then referred to is never tried again, so that a long text costs one pass.
  const between = pieces.map((piece, index) => `(?=(.*?${piece}))\\${index + 1}`).join('');
  const rest = last === undefined ? '' : `${between}.*${last}`;
  return new RegExp(`^${first}${rest}${coversName ? '( .*)?' : ''}$`, ignoresCase ? 'sui' : 'su');
}

const toPattern = (piece: string) => RegExp.escape(piece).replaceAll('\\?', '.');
