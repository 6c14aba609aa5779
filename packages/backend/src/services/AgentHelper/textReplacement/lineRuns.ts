import type { TextLines } from './TextLines.ts';

/** Lines looked at between two pauses. */
export const LINES_PER_STEP = 512;

/**
 * Finds every run of lines whose keys are `pattern`, in order, in one pass (Knuth, Morris and Pratt); undefined
 * between them marks a moment for a pause.
 */
export function* findLineRuns(
  lines: TextLines,
  pattern: readonly string[],
  keyOf: (line: string) => string,
): Generator<number | undefined> {
  if (pattern.length === 0) return;
  const fallbacks = fallbackTable(pattern);
  let matched = 0;
  for (let index = 0; index < lines.count; index++) {
    const key = keyOf(lines.at(index));
    while (matched > 0 && key !== pattern[matched]) matched = fallbacks[matched - 1];
    if (key === pattern[matched]) matched++;
    if (matched === pattern.length) {
      yield index - matched + 1;
      matched = fallbacks[matched - 1];
    }
    if (index % LINES_PER_STEP === 0) yield;
  }
}

/** For every beginning of the pattern, the length of the longest shorter beginning that also ends it. */
function fallbackTable(pattern: readonly string[]): number[] {
  const table = [0];
  let length = 0;
  for (let index = 1; index < pattern.length; index++) {
    while (length > 0 && pattern[index] !== pattern[length]) length = table[length - 1];
    if (pattern[index] === pattern[length]) length++;
    table.push(length);
  }
  return table;
}
