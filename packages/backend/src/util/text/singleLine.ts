/** The text on one line, with one blank between its words. */
export function singleLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}
