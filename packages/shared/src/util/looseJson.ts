// For documents and messages from outside, in which a member of the wrong type counts as missing.

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function asString(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** A text without the blanks around it; empty for anything else. */
export function trimmedText(value: unknown): string {
  return asString(value)?.trim() ?? '';
}

/** The same, but missing where that would be empty. */
export function optionalText(value: unknown): string | undefined {
  return trimmedText(value) || undefined;
}

export function asFiniteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}
