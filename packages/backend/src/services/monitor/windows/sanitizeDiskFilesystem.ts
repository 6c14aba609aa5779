const SEPARATOR = '\u00b7';

/**
 * Cleans the label of a volume: its file system, a middle dot and its name. A name that was garbled on its way, which
 * shows in replacement characters and question marks, is left out.
 */
export function sanitizeDiskFilesystem(value: unknown, fallback: string): string {
  const label = String(value ?? '')
    .replace(/[\s\x00-\x1f\x7f]+/g, ' ')
    .trim();
  if (label === '') return fallback;
  if (!isGarbled(label)) return label;
  return label
    .split(SEPARATOR)
    .map((part) => part.trim())
    .filter((part) => part !== '')
    .filter((part, index) => index === 0 || !isGarbled(part))
    .join(` ${SEPARATOR} `);
}

function isGarbled(text: string): boolean {
  return /\ufffd|\?{2}/.test(text);
}
