/** A text as a list of characters, or the text itself where no character takes two code units. */
type Characters = string | readonly string[];

/**
 * Whether the rule matches the whole text. `*` stands for any run of characters, `?` for exactly one, and a rule that
 * ends in a space and `*` also matches the text before that space alone. Letter case counts; nothing is escaped.
 */
export function matchWildcard(text: string, rule: string): boolean {
  if (rule.endsWith(' *') && matchPattern(text, rule.slice(0, -2))) return true;
  return matchPattern(text, rule);
}

/**
 * Finds the pieces between the stars one after the other, each as far left as it can stand: if any placement matches,
 * this one does, so nothing is ever tried twice.
 */
function matchPattern(text: string, pattern: string): boolean {
  const wide = pattern.includes('?') && /[\ud800-\udbff]/.test(text);
  const toCharacters = (part: string): Characters => (wide ? Array.from(part) : part);
  const characters = toCharacters(text);
  const pieces = pattern.split('*').map(toCharacters);
  const first = pieces.shift()!;
  const last = pieces.pop();
  if (last === undefined) return characters.length === first.length && standsAt(characters, first, 0);

  const end = characters.length - last.length;
  if (end < first.length || !standsAt(characters, first, 0) || !standsAt(characters, last, end)) return false;
  let position = first.length;
  for (const piece of pieces) {
    const found = find(characters, piece, position, end);
    if (found < 0) return false;
    position = found + piece.length;
  }
  return true;
}

function find(text: Characters, piece: Characters, from: number, end: number): number {
  if (typeof text === 'string' && typeof piece === 'string' && !piece.includes('?')) {
    const found = text.indexOf(piece, from);
    return found + piece.length <= end ? found : -1;
  }
  for (let start = from; start + piece.length <= end; start++) {
    if (standsAt(text, piece, start)) return start;
  }
  return -1;
}

function standsAt(text: Characters, piece: Characters, start: number): boolean {
  for (let i = 0; i < piece.length; i++) {
    if (piece[i] !== '?' && piece[i] !== text[start + i]) return false;
  }
  return true;
}
