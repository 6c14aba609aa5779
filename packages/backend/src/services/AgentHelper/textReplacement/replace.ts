import { TimeSlice } from '../../../util/async/TimeSlice.ts';
import { BlockAnchorReplacer, ContextAwareReplacer } from './blockReplacers.ts';
import {
  EscapeNormalizedReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  type Replacer,
  TrimmedBoundaryReplacer,
  WhitespaceNormalizedReplacer,
} from './replacers.ts';
import { TextLines } from './TextLines.ts';

/** From nearly exact to loose; the first that finds a single place decides. */
const REPLACERS: readonly Replacer[] = [
  LineTrimmedReplacer,
  BlockAnchorReplacer,
  WhitespaceNormalizedReplacer,
  IndentationFlexibleReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer,
  ContextAwareReplacer,
];

/**
 * Puts `newString` in place of the piece of `content` that `oldString` quotes, also when the quote is slightly off.
 * A quote that could mean several places fails, unless all of them are wanted.
 */
export async function replace(
  content: string,
  oldString: string,
  newString: string,
  replaceAll = false,
): Promise<string> {
  if (oldString === newString) throw new Error('oldString and newString must be different');
  const tried = new Set(['']);
  let isFound = false;
  /** Answers the new content when the candidate settles where the replacement goes. */
  const settle = (candidate: string): string | undefined => {
    if (tried.has(candidate)) return undefined;
    tried.add(candidate);
    const place = content.indexOf(candidate);
    if (place === -1) return undefined;
    isFound = true;
    if (!replaceAll && content.includes(candidate, place + 1)) return undefined;
    // A tolerant match ends before the line end that the quote has named. That goes too; a new one takes its form.
    const leavesLineEnd = oldString.endsWith('\n') && !candidate.endsWith('\n');
    return content.split(candidate).reduce((done, rest) => {
      const lineEnd = leavesLineEnd ? /^\r?\n/.exec(rest)?.[0] : undefined;
      if (!lineEnd) return done + newString + rest;
      const form = candidate.endsWith('\r') ? '\r\n' : lineEnd;
      return done + newString.replace(/\r?\n$/, form) + rest.slice(lineEnd.length);
    });
  };

  const exact = settle(oldString);
  if (exact !== undefined) return exact;
  const slice = new TimeSlice();
  const lines = await TextLines.index(content, slice);
  for (const replacer of REPLACERS) {
    for (const candidate of replacer(lines, oldString)) {
      const result = candidate === undefined ? undefined : settle(candidate);
      if (result !== undefined) return result;
      await slice.yieldIfUsedUp();
    }
  }
  throw new Error(
    isFound
      ? 'Found multiple matches for oldString. Provide more surrounding lines in oldString to identify the correct match.'
      : 'oldString not found in content',
  );
}
