/** A step's variables as the line "A=1, B=2", where "\," is a comma in a value. */
export function formatEnv(env: Record<string, string> = {}): string {
  // A blank keeps the last backslash of a value from the comma that follows it.
  return Object.entries(env)
    .map(([name, value]) => `${name}=${value.replaceAll(',', '\\,').replace(/\\$/, '\\ ')}`)
    .join(', ');
}

/** The variables of such a line; undefined for a blank one. A piece without a name is dropped. */
export function parseEnv(text: string): Record<string, string> | undefined {
  if (!text.trim()) return undefined;
  const pairs = text.split(/(?<!\\),/).map((piece) => {
    const [name, ...value] = piece.split('=');
    return [name.trim(), value.join('=').trim().replaceAll('\\,', ',')];
  });
  return Object.fromEntries(pairs.filter(([name]) => name));
}
