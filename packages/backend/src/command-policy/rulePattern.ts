/**
 * Matches the whole texts that the rule covers. `*` stands for any run of characters, `?` for exactly one, and a rule that
 * ends in a space and `*` also covers the text before that space alone. Nothing is escaped. `gapBefore` gives the pattern
 * for the space before a word, as far as the first star.
 */
export function rulePattern(rule: string, ignoresCase = false, gapBefore = (_word: string) => ' '): RegExp {
  const coversName = rule.endsWith(' *');
  const [start = '', ...others] = (coversName ? rule.slice(0, -2) : rule).split('*');
  const addWord = (text: string, word: string) => text + gapBefore(word) + toPattern(word);
  const [name = '', ...words] = start.split(' ');
  const first = words.reduce(addWord, toPattern(name));
  const pieces = others.map(toPattern);
  const last = pieces.pop();
  // Each piece is taken as far left as it can stand: if any placement matches, this one does. What is found ahead and
  // then referred to is never tried again, so that a long text costs one pass.
  const between = pieces.map((piece, index) => `(?=(.*?${piece}))\\${index + 1}`).join('');
  const rest = last === undefined ? '' : `${between}.*${last}`;
  return new RegExp(`^${first}${rest}${coversName ? '( .*)?' : ''}$`, ignoresCase ? 'sui' : 'su');
}

const toPattern = (piece: string) => RegExp.escape(piece).replaceAll('\\?', '.');
