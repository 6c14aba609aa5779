/** Stands for the value of a secret parameter. */
export const MASK = '••••••';

/** What a line editor prints in the middle of a text that wraps. */
const WRAP = String.raw`(?: ?\r\n?|\x1b\[[\d;?]*[A-Za-z]){0,4}`;

/** A function that masks the values in a text, also where a terminal has wrapped or a command has quoted them. */
export function createSecretMasker(secrets: readonly string[]): (text: string) => string {
  const forms = secrets
    .flatMap((secret) => [secret, secret.replaceAll("'", `'\\''`)])
    .flatMap((secret) => secret.split(/\r?\n/))
    .filter((line) => line.trim())
    .sort((a, b) => b.length - a.length);
  if (forms.length === 0) return (text) => text;
  const pattern = new RegExp([...new Set(forms)].map(wrappedPattern).join('|'), 'g');
  return (text) => text.replace(pattern, MASK);
}

/** The first character of the next row may be printed twice, with a carriage return in between. */
function wrappedPattern(secret: string): string {
  return Array.from(secret, (character) => RegExp.escape(character))
    .map((character) => `${character}(?:\\r${character})?`)
    .join(WRAP);
}
