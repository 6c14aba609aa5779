import { trimmedText } from '@tovrel/shared/util/looseJson.ts';

/** The ids trimmed and each once, in their first order, without empty ones. */
export function distinctIds(ids: readonly unknown[]): string[] {
  return [...new Set(ids.map(trimmedText))].filter(Boolean);
}
