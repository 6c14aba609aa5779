import { meantKey } from './meantKey.ts';
import type { KeyPress } from './shortcuts.ts';

/** Offsets into the text as the caller holds it; `end` is exclusive. */
export interface TextMatch {
  start: number;
  end: number;
}

export interface HighlightSegment {
  text: string;
  match: boolean;
}

export type SearchDirection = 'next' | 'previous';

/**
 * Lower case that keeps every offset and ignores a letter's place: "İ" alone would grow, and a sigma would change at
 * the end of a word, where a query ends but the text goes on.
 */
export function normalizeNeedle(text: string | null | undefined): string {
  return (text ?? '').replaceAll('İ', 'i').toLowerCase().replaceAll('ς', 'σ');
}

/** Where a query stands in a text, whatever the case; ascending and never overlapping. */
export function findTextMatches(
  text: string | null | undefined,
  query: string | null | undefined,
): TextMatch[] {
  const needle = normalizeNeedle(query);
  if (!needle) return [];
  const haystack = normalizeNeedle(text);
  const matches: TextMatch[] = [];
  for (
    let start = haystack.indexOf(needle);
    start >= 0;
    start = haystack.indexOf(needle, start + needle.length)
  ) {
    matches.push({ start, end: start + needle.length });
  }
  return matches;
}

/** The whole text, cut into its matched and its plain pieces. */
export function splitTextForHighlights(
  source: string | null | undefined,
  matches: readonly TextMatch[],
): HighlightSegment[] {
  const text = source ?? '';
  if (matches.length === 0) return [{ text, match: false }];
  const segments: HighlightSegment[] = [];
  let cursor = 0;
  for (const { start, end } of matches) {
    if (start > cursor) segments.push({ text: text.slice(cursor, start), match: false });
    segments.push({ text: text.slice(start, end), match: true });
    cursor = end;
  }
  if (cursor < text.length) segments.push({ text: text.slice(cursor), match: false });
  return segments;
}

/** The neighbouring result, around the ends; -1 when there is none. */
export function cycleSearchIndex(current: number, total: number, direction: SearchDirection): number {
  if (total <= 0) return -1;
  if (current < 0 || current >= total) return direction === 'next' ? 0 : total - 1;
  return (current + (direction === 'next' ? 1 : total - 1)) % total;
}

/** Cmd+F and Ctrl+F, both on every system. With both a Mac fills the screen. */
export function isFindShortcutEvent(event: KeyPress): boolean {
  return event.metaKey !== event.ctrlKey && !event.altKey && !event.shiftKey && meantKey(event) === 'f';
}
