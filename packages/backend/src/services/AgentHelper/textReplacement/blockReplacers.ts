import { EditDistance } from './editDistance.ts';
import { LINES_PER_STEP } from './lineRuns.ts';
import { quotedLines, type Replacer } from './replacers.ts';
import type { TextLines } from './TextLines.ts';

/** How much alike the inner lines of a block and of the quote must be when more than one block could be meant. */
const MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD = 0.3;
/** A block that is less like the quote than the best by no more than this could be meant just as well. */
const LEAD = 0.2;
/** The share of equal inner lines that a block of the quote's length needs. */
const EQUAL_LINES_SHARE = 0.5;
/** More than the error of adding up a few thousand similarities, which must not decide between equal blocks. */
const ROUNDING = 1e-9;

interface Block {
  start: number;
  /** Lines, the first and the last included. */
  length: number;
}

/** A block whose first and last lines are the quote's, although the model misremembers what stands between. */
export const BlockAnchorReplacer: Replacer = function* (lines, find) {
  const quote = quotedLines(find).map((line) => line.trim());
  if (quote.length < 3) return;
  const blocks: Block[] = [];
  for (const block of findAnchoredBlocks(lines, quote)) {
    if (block) blocks.push(block);
    else yield;
  }
  const chosen =
    blocks.length === 1
      ? yield* checkOnlyBlock(lines, blocks[0]!, quote)
      : yield* chooseMostSimilarBlocks(lines, blocks, quote);
  for (const { start, length } of chosen) yield lines.placeOf(start, length);
};

/** A block that begins, ends and measures as the quote does, with at least half of the lines between equal. */
export const ContextAwareReplacer: Replacer = function* (lines, find) {
  const quote = quotedLines(find).map((line) => line.trim());
  if (quote.length < 3) return;
  for (const block of findAnchoredBlocks(lines, quote)) {
    if (block?.length !== quote.length) {
      yield;
      continue;
    }
    let compared = 0;
    let equal = 0;
    for (let inner = 1; inner < quote.length - 1; inner++) {
      const line = lines.at(block.start + inner).trim();
      if (line === '' && quote[inner] === '') continue;
      compared++;
      if (line === quote[inner]) equal++;
    }
    if (equal >= compared * EQUAL_LINES_SHARE) yield lines.placeOf(block.start, block.length);
  }
};

/**
 * For every line equal to the quote's first, the block up to the nearest line equal to its last. Where the quote holds
 * its last line several times, as with nested braces, the block holds it as often.
 */
function* findAnchoredBlocks(lines: TextLines, quote: readonly string[]): Generator<Block | undefined> {
  const firstAnchor = quote[0];
  const lastAnchor = quote[quote.length - 1];
  const endsInQuote = quote.slice(2).filter((line) => line === lastAnchor).length;
  /** Lines equal to the first anchor, each with the count of ends at which its block closes. */
  const starts: { start: number; closesAt: number }[] = [];
  let closed = 0;
  let ends = 0;
  for (let index = 0; index < lines.count; index++) {
    // An end right behind the first line is none.
    if (index >= 2 && lines.at(index - 2).trim() === firstAnchor) {
      starts.push({ start: index - 2, closesAt: ends + endsInQuote });
    }
    if (lines.at(index).trim() === lastAnchor) ends++;
    for (; starts[closed]?.closesAt === ends; closed++) {
      const { start } = starts[closed];
      yield { start, length: index - start + 1 };
    }
    if (index % LINES_PER_STEP === 0) yield;
  }
}

/**
 * The only block that could be meant is taken whatever its inner lines hold, unless it is longer than the quote and
 * hardly like it: then lines would go that nobody quoted.
 */
function* checkOnlyBlock(
  lines: TextLines,
  block: Block,
  quote: readonly string[],
): Generator<undefined, Block[]> {
  if (block.length <= quote.length) return [block];
  const innerLines = block.length - 2;
  // The quote may lack a line, which moves all lines behind it.
  const unseen = new Set(quote.slice(1, -1));
  let alike = 0;
  for (let inner = 1; inner <= innerLines; inner++) {
    if (inner % LINES_PER_STEP === 0) yield;
    const line = lines.at(block.start + inner).trim();
    if (unseen.delete(line) || line === quote[inner]) alike++;
    else if (inner < quote.length - 1) {
      const distance = new EditDistance(quote[inner]);
      distance.start(line);
      while (!distance.advance()) yield;
      if (distance.similarity >= MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD) alike++;
    }
  }
  return alike / innerLines >= MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD ? [block] : [];
}

/** The block that is most like the quote, with those that come close to it. */
function* chooseMostSimilarBlocks(
  lines: TextLines,
  blocks: readonly Block[],
  quote: readonly string[],
): Generator<undefined, Block[]> {
  if (blocks.length === 0) return [];
  const quoted = quote.map((line) => new EditDistance(line));
  // Blocks with one end overlap, so a line may be compared with every line of the quote.
  const trimmed: string[] = [];
  const alike: { block: Block; similarity: number }[] = [];
  let highest = 0;
  for (const block of blocks) {
    const compared = Math.min(quote.length, block.length) - 2;
    if (compared < 1) continue;
    const needed = Math.max(highest - LEAD, MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD) * compared;
    /** What the lines not compared yet can add at most, by their lengths alone. */
    let possible = 0;
    for (let inner = 1; inner <= compared; inner++) {
      const index = block.start + inner;
      trimmed[index] ??= lines.at(index).trim();
      possible += highestSimilarity(trimmed[index], quote[inner]);
    }
    let sum = 0;
    for (let inner = 1; inner <= compared && sum + possible >= needed - ROUNDING; inner++) {
      const line = trimmed[block.start + inner];
      const distance = quoted[inner];
      distance.start(line);
      while (!distance.advance()) yield;
      sum += distance.similarity;
      possible -= highestSimilarity(line, quote[inner]);
    }
    if (sum >= needed - ROUNDING) {
      const similarity = sum / compared;
      alike.push({ block, similarity });
      highest = Math.max(highest, similarity);
    }
    yield;
  }
  return alike.filter(({ similarity }) => similarity >= highest - LEAD).map(({ block }) => block);
}

function highestSimilarity(a: string, b: string): number {
  return Math.min(a.length, b.length) / Math.max(a.length, b.length, 1);
}
