/** The text as one literal word of any Unix shell. Backslashes stand outside the quotes, since fish reads them inside. */
export function quoteUnixWord(text: string): string {
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`;
}
