import { findLineRuns, LINES_PER_STEP, runsAround } from './lineRuns.ts';
import type { TextLines } from './TextLines.ts';

/**
 * Proposes, in order, pieces of the text that the quote `find` may stand for. Work is done only as far as pieces are
 * asked for; undefined marks a moment for a pause.
 */
export type Replacer = (lines: TextLines, find: string) => Generator<string | undefined>;

/** The lines of a quote, whose final line feed says nothing about the lines that it means. */
export function quotedLines(find: string): string[] {
  const lines = find.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

const trim = (line: string) => line.trim();
const collapseWhiteSpace = (text: string) => text.trim().replaceAll(/\s+/g, ' ');

/** Other indentation, or blanks at the ends of lines. */
export const LineTrimmedReplacer: Replacer = function* (lines, find) {
  const pattern = quotedLines(find).map(trim);
  for (const start of findLineRuns(lines, pattern, trim)) {
    yield start === undefined ? undefined : lines.run(start, pattern.length);
  }
};

/** Other white space between the words, also where the quote breaks the line elsewhere. */
export const WhitespaceNormalizedReplacer: Replacer = function* (lines, find) {
  const words = collapseWhiteSpace(find);
  let pattern: RegExp | undefined;
  for (let index = 0; index < lines.count; index++) {
    if (index % LINES_PER_STEP === 0) yield;
    const line = lines.at(index);
    if (line.length < words.length) continue;
    const lineWords = collapseWhiteSpace(line);
    if (lineWords === words) yield line;
    else if (lineWords.includes(words)) {
      pattern ??= new RegExp(words.split(' ').map(RegExp.escape).join('\\s+'));
      yield pattern.exec(line)?.[0];
    }
  }
  const count = find.split('\n').length;
  if (count > 1) yield* runsWithWords(lines, words, count);
};

function* runsWithWords(lines: TextLines, words: string, count: number): Generator<string | undefined> {
  if (words === '') {
    yield* blankRuns(lines, count);
    return;
  }
  for (let first = 0; first < lines.count; first++) {
    if (first % LINES_PER_STEP === 0) yield;
    const ink = lines.firstInk(first);
    if (ink === -1 || lines.text[ink] !== words[0]) continue;
    let matched = 0;
    for (let last = first; last < lines.count && last < first + count; last++) {
      const lineWords = collapseWhiteSpace(lines.at(last));
      if (lineWords === '') continue;
      if (!words.startsWith(lineWords, matched)) break;
      matched += lineWords.length;
      if (matched === words.length) {
        yield* runsAround(lines, first, last, count);
        break;
      }
      if (words[matched] !== ' ') break;
      matched++;
    }
  }
}

/** The whole block moved to another indentation, its blank lines as they are. */
export const IndentationFlexibleReplacer: Replacer = function* (lines, find) {
  const wanted = removeIndentation(find);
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
  isWanted: (run: string) => boolean,
): ReturnType<Replacer> {
  for (const start of findLineRuns(lines, pattern, keyOf)) {
    const run = start === undefined ? undefined : lines.run(start, pattern.length);
    if (run === undefined || isWanted(run)) yield run;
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

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r' };

function resolveEscapes(text: string): string {
  if (!text.includes('\\')) return text;
  return text.replaceAll(/\\([ntr'"`\\\n$])/g, (_, character: string) => ESCAPES[character] ?? character);
}

/** Escape sequences written out: a backslash and an n for a line break. */
export const EscapeNormalizedReplacer: Replacer = function* (lines, find) {
  const wanted = resolveEscapes(find);
  yield wanted;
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
export const TrimmedBoundaryReplacer: Replacer = function* (lines, find) {
  const wanted = find.trim();
  if (wanted === find) return;
  yield wanted;
  const count = find.split('\n').length;
  if (wanted === '') {
    yield* blankRuns(lines, count);
    return;
  }
  for (let place = lines.text.indexOf(wanted); place !== -1; place = lines.text.indexOf(wanted, place + 1)) {
    yield;
    const first = lines.lineOf(place);
    const end = place + wanted.length;
    if (lines.firstInk(first) !== place || !lines.isBlankFrom(end)) continue;
    yield* runsAround(lines, first, lines.lineOf(end - 1), count);
  }
};

function* blankRuns(lines: TextLines, count: number): Generator<string | undefined> {
  for (const start of findLineRuns(lines, Array(count).fill(''), trim)) {
    yield start === undefined ? undefined : lines.run(start, count);
  }
}
