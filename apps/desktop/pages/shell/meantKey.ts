const OTHER_SCRIPT = /^(?!\p{Script=Latin})\p{L}$/u;

/**
 * The key that a shortcut means by an event, a letter in lower case. On a keyboard for Cyrillic, Greek, Hebrew or Arabic
 * the key's place decides, by the letter that a Latin keyboard has there.
 */
export function meantKey({ key, code = '' }: { key: string; code?: string }): string {
  const place = OTHER_SCRIPT.test(key) ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
  const meant = place ?? key;
  return meant.length === 1 ? meant.toLowerCase() : meant;
}
