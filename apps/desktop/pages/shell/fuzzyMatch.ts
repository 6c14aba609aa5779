/** Whether a text holds the query's characters in their order, whatever the case and whatever stands between them. */
export function fuzzyMatch(query: string, text: string): boolean {
  const haystack = text.toLowerCase();
  let position = 0;
  for (const character of query.toLowerCase()) {
    const found = haystack.indexOf(character, position);
    if (found < 0) return false;
    position = found + character.length;
  }
  return true;
}
