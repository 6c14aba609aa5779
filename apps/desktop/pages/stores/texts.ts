/** A text without the blanks around it; empty for anything else. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** The ids trimmed and each once, in their first order, without empty ones. */
export function distinctIds(ids: readonly unknown[]): string[] {
  return [...new Set(ids.map(trimmedText))].filter(Boolean);
}
