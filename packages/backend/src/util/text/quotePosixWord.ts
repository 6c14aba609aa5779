/** The text as one literal word of any POSIX shell. */
export function quotePosixWord(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
