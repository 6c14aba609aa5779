/**
 * Whether the rule matches the whole text. `*` stands for any run of characters, `?` for exactly one, and a rule that
 * ends in a space and `*` also matches the text before that space alone. Letter case counts; nothing is escaped.
 */
export function matchWildcard(text: string, rule: string): boolean {
  return (rule.endsWith(' *') && toPattern(rule.slice(0, -2)).test(text)) || toPattern(rule).test(text);
}

/**
 * Each piece between two stars is taken as far left as it can stand: if any placement matches, this one does. A group
 * that is found ahead and then referred to is never tried again, so that a long text costs one pass.
 */
function toPattern(rule: string): RegExp {
  const pieces = rule.split('*').map((piece) => RegExp.escape(piece).replaceAll('\\?', '.'));
  const [first, last] = [pieces.shift()!, pieces.pop()];
  const between = pieces.map((piece, index) => `(?=(.*?${piece}))\\${index + 1}`).join('');
  return new RegExp(last === undefined ? `^${first}$` : `^${first}${between}.*${last}$`, 'su');
}
