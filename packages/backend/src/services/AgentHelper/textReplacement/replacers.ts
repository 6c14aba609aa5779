import { findLineRuns, LINES_PER_STEP } from './lineRuns.ts';
import type { Place, TextLines } from './TextLines.ts';

/** Finds the places that the quote `find` may stand for, in order; undefined marks a moment for a pause. */
export type Replacer = (lines: TextLines, find: string) => Generator<Place | undefined>;

/** The lines of a quote, whose final line feed says nothing about the lines that it means. */
export function quotedLines(find: string): string[] {
  const lines = find.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

const trim = (line: string) => line.trim();
/** The words of a text, however they are spaced. */
export const collapseWhiteSpace = (text: string) => text.trim().replaceAll(/\s+/g, ' ');

/** Finds a text whatever line ends it has: who quotes a file that mixes them does not see which ones stand where. */
export function withAnyLineEnds(text: string): RegExp {
  return new RegExp(text.split(/\r?\n/).map(RegExp.escape).join('\\r?\\n'), 'g');
}

/** The quote as it stands, also within a line. */
export const SimpleReplacer: Replacer = function* ({ text }, find) {
  if (find === '') return;
  const isSameEverywhere = !find.includes('\n') || !(text.includes('\r') || find.includes('\r'));
  if (isSameEverywhere) {
    // A hundred times faster than a pattern.
    for (let start = text.indexOf(find); start !== -1; start = text.indexOf(find, start + 1)) {
      yield { start, end: start + find.length };
    }
    return;
  }
  const quote = withAnyLineEnds(find);
  for (let found = quote.exec(text); found; found = quote.exec(text)) {
    yield { start: found.index, end: quote.lastIndex };
    quote.lastIndex = found.index + 1;
  }
};

/** The whole block moved to another indentation, its blank lines as they are. */
export const IndentationFlexibleReplacer: Replacer = function* (lines, find) {
  const wanted = removeIndentation(quotedLines(find).join('\n'));
  // Blank lines keep their white space, so no key of theirs equals one of another line.
  const keyOf = (line: string) => line.trimStart() || line;
  const pattern = wanted.split('\n').map(keyOf);
  yield* findRuns(lines, pattern, keyOf, (run) => removeIndentation(run) === wanted);
};

/** The runs of lines whose keys are those of the pattern, and that are wanted as a whole. */
function* findRuns(
  lines: TextLines,
  pattern: readonly string[],
  keyOf: (line: string) => string,
  isWanted: (run: string) => boolean = () => true,
): ReturnType<Replacer> {
  for (const start of findLineRuns(lines, pattern, keyOf)) {
    if (start === undefined) yield;
    else if (isWanted(lines.run(start, pattern.length))) yield lines.placeOf(start, pattern.length);
  }
}

function removeIndentation(text: string): string {
  const lines = text.split('\n');
  const indentations = lines
    .filter((line) => line.trim() !== '')
    .map((line) => line.length - line.trimStart().length);
  const common = indentations.reduce((least, width) => Math.min(least, width), Number.POSITIVE_INFINITY);
  return lines.map((line) => (line.trim() === '' ? line : line.slice(common))).join('\n');
}

/** Other indentation of each line, or blanks at the ends of lines. */
export const LineTrimmedReplacer: Replacer = (lines, find) =>
  findRuns(lines, quotedLines(find).map(trim), trim);

/** Other white space between the words, also where the quote breaks the line elsewhere. */
export const WhitespaceNormalizedReplacer: Replacer = function* (lines, find) {
  const words = collapseWhiteSpace(find);
  if (words === '') return;
  const pattern = new RegExp(words.split(' ').map(RegExp.escape).join('\\s+'), 'g');
  for (let index = 0; index < lines.count; index++) {
    if (index % LINES_PER_STEP === 0) yield;
    const line = lines.at(index);
    if (line.length < words.length) continue;
    const lineWords = collapseWhiteSpace(line);
    const { start, end } = lines.placeOf(index, 1);
    if (lineWords === words) yield { start, end };
    else if (lineWords.includes(words)) {
      for (const { 0: part, index: column } of line.matchAll(pattern)) {
        yield { start: start + column, end: start + column + part.length };
      }
    }
  }
  yield* runsWithWords(lines, words, find.split('\n').length);
};

/** The runs of several lines, up to `maxCount`, that hold these words and no others. */
function* runsWithWords(lines: TextLines, words: string, maxCount: number): ReturnType<Replacer> {
  if (maxCount === 1) return;
  for (let first = 0; first < lines.count; first++) {
    if (first % LINES_PER_STEP === 0) yield;
    const ink = lines.firstInk(first);
    if (ink === -1 || lines.text[ink] !== words[0]) continue;
    let matched = 0;
    for (let last = first; last < lines.count && last < first + maxCount; last++) {
      const lineWords = collapseWhiteSpace(lines.at(last));
      if (lineWords === '') continue;
      if (!words.startsWith(lineWords, matched)) break;
      matched += lineWords.length;
      if (matched === words.length) {
        if (last > first) yield lines.placeOf(first, last - first + 1);
        break;
      }
      if (words[matched] !== ' ') break;
      matched++;
    }
  }
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r' };

export function resolveEscapes(text: string): string {
  if (!text.includes('\\')) return text;
  return text.replaceAll(/\\([ntr'"`\\\n$])/g, (_, character: string) => ESCAPES[character] ?? character);
}

/** Escape sequences written out: a backslash and an n for a line break. */
export const EscapeNormalizedReplacer: Replacer = function* (lines, find) {
  const wanted = resolveEscapes(find);
  if (lines.text.includes(wanted)) return yield* SimpleReplacer(lines, wanted);
  // A backslash that ends a line may escape the line break or stand for itself; the whole run decides.
  const keyOf = (line: string) => withoutFinalBackslashes(resolveEscapes(line));
  const pattern = wanted.split('\n').map(withoutFinalBackslashes);
  yield* findRuns(lines, pattern, keyOf, (run) => resolveEscapes(run) === wanted);
};

function withoutFinalBackslashes(text: string): string {
  let end = text.length;
  while (end > 0 && text[end - 1] === '\\') end--;
  return text.slice(0, end);
}

/** White space or empty lines around the quote that the text does not have, or has otherwise. */
export const TrimmedBoundaryReplacer: Replacer = (lines, find) => SimpleReplacer(lines, find.trim());
