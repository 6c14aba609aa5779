/** The title itself, or with the first number in parentheses that makes it differ from the existing ones. */
export function resolveUniqueTerminalTitle(baseTitle: string, existingTitles: Iterable<string>): string {
  const used = new Set(Array.from(existingTitles, (title) => title.trim()));
  const base = baseTitle.trim() || 'Terminal';
  let title = base;
  for (let number = 1; used.has(title); number++) title = `${base} (${number})`;
  return title;
}
