/**
 * Whether an interactive shell would put an earlier command in place of an exclamation mark, as it does even in double
 * quotes, where a script means the character itself, or repeat one for a line that begins with `^`.
 */
export function recallsHistory(text: string): boolean {
  const exposed = text.replace(/\\.|'[^'\n]*'|("(?:\\.|[^"\\])*")/g, '$1');
  return /![^\s=(]|^\^/m.test(exposed);
}
