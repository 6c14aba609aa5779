/** What makes a comma end a value: the next variable, or nothing more. Any other one belongs to the value. */
const NEXT = String.raw`(?=\s*(?:[A-Za-z_]\w*\s*=|$))`;
const SEPARATOR = new RegExp(String.raw`(?<!\\),${NEXT}`);
/** A comma that would be read as a separator, or as the second half of "\,". */
const AMBIGUOUS_COMMA = new RegExp(String.raw`,${NEXT}|(?<=\\),`, 'g');

/** A step's variables as the line "A=1, B=2". Where a comma in a value would end it, it stands as "\,". */
export function formatEnv(env: Record<string, string> = {}): string {
  // A blank keeps the last backslash of a value from the comma that follows it.
  return Object.entries(env)
    .map(([name, value]) => `${name}=${value.replace(AMBIGUOUS_COMMA, '\\,').replace(/\\$/, '\\ ')}`)
    .join(', ');
}

/** The variables of such a line; undefined for a blank one. A piece without a name is dropped. */
export function parseEnv(text: string): Record<string, string> | undefined {
  if (!text.trim()) return undefined;
  const pairs = text.split(SEPARATOR).map((piece) => {
    const [name, ...value] = piece.split('=');
    return [name.trim(), value.join('=').trim().replaceAll('\\,', ',')];
  });
  return Object.fromEntries(pairs.filter(([name]) => name));
}
