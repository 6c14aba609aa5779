/*
 * Splits a text at its matches and wraps the matching segments; the rest stay plain strings.
 */
import { splitTextForHighlights, type TextMatch } from './textFind.ts';

/** A text with its matches marked. */
export function Highlighted({ text, matches }: { text: string; matches: readonly TextMatch[] }) {
  return splitTextForHighlights(text, matches).map((segment, index) =>
    segment.match ? <mark key={index}>{segment.text}</mark> : segment.text,
  );
}
