import { TimeSlice } from '../../../util/async/TimeSlice.ts';
import { carryOver } from './carryOver.ts';
import { findChangedQuote } from './findChangedQuote.ts';
import {
  EscapeNormalizedReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  quotedLines,
  type Replacer,
  SimpleReplacer,
  TrimmedBoundaryReplacer,
  WhitespaceNormalizedReplacer,
  withAnyLineEnds,
} from './replacers.ts';
import { type Place, TextLines } from './TextLines.ts';

/** From exact to loose. The first that finds anything decides: a looser one would only guess between its places. */
const REPLACERS: readonly Replacer[] = [
  SimpleReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  WhitespaceNormalizedReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer,
];

const NOT_FOUND = 'oldString not found in content';
/** So many places of a quote are named when it is refused. */
const MAX_NAMED_PLACES = 10;

/** A quote that fits several places equally well. */
export class AmbiguousQuoteError extends Error {
  /** Names the lines where these places begin. */
  readonly whereabouts: string;

  constructor(lines: TextLines, places: readonly Place[]) {
    super(
      'Found multiple matches for oldString. Provide more surrounding lines in oldString to identify the correct match.',
    );
    const numbers = new Set(places.slice(0, MAX_NAMED_PLACES).map(({ start }) => lines.lineOf(start) + 1));
    const others = places.length > MAX_NAMED_PLACES ? ' and others' : '';
    this.whereabouts = `These lines match equally well: ${[...numbers].join(', ')}${others}.`;
  }
}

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
  const slice = new TimeSlice();
  const lines = await TextLines.index(content, slice);
  const places = await findPlaces(lines, oldString, slice, replaceAll);
  const isChanged = places.length === 0 && !replaceAll;
  if (isChanged) places.push(...(await findChangedQuote(lines, quotedLines(oldString), slice)));
  if (!places[0]) throw new Error(NOT_FOUND);
  const place = replaceAll ? places[0] : lines.withIndentation(places[0], newString);
  const found = content.slice(place.start, place.end);
  if (places.length > 1) throw new AmbiguousQuoteError(lines, places);
  const written =
    isChanged || isIndentedOtherwise(found, oldString) ? adapt(found, oldString, newString) : newString;

  // A tolerant match ends before the line end that the quote has named. That goes too; a new one takes its form.
  const leavesLineEnd = oldString.endsWith('\n') && !found.endsWith('\n');
  const pieces = replaceAll
    ? content.split(withAnyLineEnds(found))
    : [content.slice(0, place.start), content.slice(place.end)];
  const isCrLf = found.includes('\r\n') && !/(?<!\r)\n/.test(found);
  const newLines = isCrLf ? written.replaceAll(/\r?\n/g, '\r\n') : written;
  return pieces.reduce((done, rest) => {
    const lineEnd = leavesLineEnd ? /^\r?\n/.exec(rest)?.[0] : undefined;
    if (!lineEnd) return done + newLines + rest;
    const form = found.endsWith('\r') ? '\r\n' : lineEnd;
    return done + newLines.replace(/\r?\n$/, form) + rest.slice(lineEnd.length);
  });
}

/** Whether the quote has the found lines one for one, but with white space around them that they do not have. */
function isIndentedOtherwise(found: string, quote: string): boolean {
  const lines = found.split('\n');
  const quoted = quotedLines(quote);
  return (
    lines.length === quoted.length &&
    lines.every((line, index) => line.trim() === quoted[index]!.trim()) &&
    lines.some((line, index) => line.trimEnd() !== quoted[index]!.trimEnd())
  );
}

/** What comes in place of lines that the quote does not have as they are. */
function adapt(found: string, quote: string, newString: string): string {
  const endsLine = quote.endsWith('\n') && newString.endsWith('\n');
  const wanted = endsLine ? quotedLines(newString) : newString === '' ? [] : newString.split('\n');
  const adapted = carryOver(found.split('\n'), quotedLines(quote), wanted);
  if (!adapted) throw new Error(`${NOT_FOUND}. The lines that it seems to mean are now:\n${found}`);
  return adapted.join('\n') + (endsLine ? '\n' : '');
}

/** The places that fit the quote best, and equally well; of many only the first ones, or just the first. */
async function findPlaces(
  lines: TextLines,
  quote: string,
  slice: TimeSlice,
  isFirstEnough: boolean,
): Promise<Place[]> {
  for (const replacer of REPLACERS) {
    const places = await chooseBest(lines, replacer(lines, quote), slice, isFirstEnough);
    const isExact = replacer === SimpleReplacer;
    if (isExact && places.length > 1 && !lines.isWholeLines(places[0]!)) {
      // A line that holds nothing else but white space, which stays, is meant before those that hold more.
      const alone = await chooseBest(lines, LineTrimmedReplacer(lines, quote), slice);
      const holding = alone
        .map(({ start, end }) => ({ start: lines.text.indexOf(quote, start), lineEnd: end + 1 }))
        .filter(({ start, lineEnd }) => start !== -1 && start + quote.length <= lineEnd);
      if (holding.length > 0) return holding.map(({ start }) => ({ start, end: start + quote.length }));
    }
    if (places.length > 0) return places;
  }
  return [];
}

/** Whole lines fit better than parts of lines. */
async function chooseBest(
  lines: TextLines,
  places: ReturnType<Replacer>,
  slice: TimeSlice,
  isFirstEnough = false,
): Promise<Place[]> {
  const whole: Place[] = [];
  const parts: Place[] = [];
  for (const place of places) {
    await slice.yieldIfUsedUp();
    if (!place || place.start === place.end) continue;
    if (isFirstEnough) return [place];
    const equals = lines.isWholeLines(place) ? whole : parts;
    if (equals.length <= MAX_NAMED_PLACES) equals.push(place);
    if (whole.length > MAX_NAMED_PLACES) break;
  }
  return whole.length > 0 ? whole : parts;
}
