/** An entry in the editor, where these numbers are whatever was typed until the save. */
export type WithTypedNumbers<Entry, Key extends keyof Entry> = Omit<Entry, Key> &
  Record<Key, number | string>;

/** The text with plain digits, where an input method has typed full-width ones. */
export function withPlainDigits(text: string): string {
  return text.normalize('NFKC');
}

/** The value as a decimal number; `fallback` when it is empty, zero or none. */
export function numberOr(value: number | string | undefined, fallback: number): number {
  const text = withPlainDigits(String(value)).trim();
  return (/^[+-]?[\d.]+$/.test(text) && Number(text)) || fallback;
}
