import type { TimeSlice } from '../../../util/async/TimeSlice.ts';
import { collapseWhiteSpace } from './replacers.ts';
import type { Place, TextLines } from './TextLines.ts';

/** Less than this share of a quote's lines says too little about where it stood. */
const STANDING_SHARE = 0.5;
const MIN_LINES = 3;
const CELLS_PER_STEP = 50_000;
/** So many lines that have come between those of a quote say as little against its place as one that has changed. */
const ADDED_LINES = 20;

interface ChangedQuote {
  places: Place[];
  /** Whether a line stands once in the whole text, so that it tells where it was quoted. */
  isTelling: (line: string) => boolean;
}

/**
 * Finds the runs of lines that need the fewest lines changed, added or taken away to become the quote (Sellers 1980), as
 * long as more than half of its lines stand there. Several are equally near. Where the place is only to be shown, `mayHaveGrown`
 * finds it also with many new lines in it.
 */
export async function findChangedQuote(
  lines: TextLines,
  quote: readonly string[],
  slice: TimeSlice,
  mayHaveGrown = false,
): Promise<ChangedQuote> {
  const wanted = quote.map(collapseWhiteSpace);
  const counts = new Map(wanted.map((line) => [line, 0]));
  const isTelling = (line: string) => counts.get(collapseWhiteSpace(line)) === 1;
  const length = wanted.length;
  if (length < MIN_LINES) return { places: [], isTelling };
  /** What a changed or missing line counts; an added one counts 1. */
  const weight = mayHaveGrown ? ADDED_LINES : 1;
  /** For each beginning of the quote: the changes that it takes to end at the current line, and where that run starts. */
  let changes = Int32Array.from({ length: length + 1 }, (_, index) => index * weight);
  let starts = new Int32Array(length + 1);
  let nextChanges = new Int32Array(length + 1);
  let nextStarts = new Int32Array(length + 1);
  let fewest = Math.ceil(length * (1 - STANDING_SHARE)) * weight - 1;
  let runs: { first: number; count: number }[] = [];
  for (let index = 0; index < lines.count; index++) {
    const line = collapseWhiteSpace(lines.at(index));
    const count = counts.get(line);
    if (count !== undefined) counts.set(line, count + 1);
    nextStarts[0] = index + 1;
    for (let quoted = 1; quoted <= length; quoted++) {
      const replaced = changes[quoted - 1]! + (line === wanted[quoted - 1] ? 0 : weight);
      const added = changes[quoted]! + 1;
      const removed = nextChanges[quoted - 1]! + weight;
      const least = Math.min(replaced, added, removed);
      nextChanges[quoted] = least;
      nextStarts[quoted] =
        least === replaced
          ? starts[quoted - 1]!
          : least === added
            ? starts[quoted]!
            : nextStarts[quoted - 1]!;
    }
    [changes, nextChanges] = [nextChanges, changes];
    [starts, nextStarts] = [nextStarts, starts];
    if (changes[length]! <= fewest) {
      if (changes[length]! < fewest) runs = [];
      fewest = changes[length]!;
      const run = { first: starts[length]!, count: index + 1 - starts[length]! };
      // The same place, with one more line, which may have replaced the quote's last.
      if (runs.at(-1)?.first === run.first) runs.pop();
      runs.push(run);
    }
    if ((index * length) % CELLS_PER_STEP < length) await slice.yieldIfUsedUp();
  }
  return { places: runs.map(({ first, count }) => lines.placeOf(first, count)), isTelling };
}
