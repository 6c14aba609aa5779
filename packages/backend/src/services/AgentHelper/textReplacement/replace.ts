import { TimeSlice } from '../../../util/async/TimeSlice.ts';
import { carryOver } from './carryOver.ts';
import { findChangedQuote } from './findChangedQuote.ts';
import { indentationOf } from './indentation.ts';
import {
  collapseWhiteSpace,
  EscapeNormalizedReplacer,
  IndentationFlexibleReplacer,
  LineTrimmedReplacer,
  quotedLines,
  type Replacer,
  resolveEscapes,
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
const CUT = 'oldString has only a part of a line or word that it changes; quote whole lines';
/** So many places of a quote are named when it is refused. */
const MAX_NAMED_PLACES = 10;
/** So much of the lines that a quote seems to mean is shown when it is refused. */
const MAX_SHOWN_CHARACTERS = 4000;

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

/** Shows the lines that a quote seems to mean, which may have changed since they were read. */
class ChangedQuoteError extends Error {
  constructor(problem: string, found: string) {
    const now = found.length > MAX_SHOWN_CHARACTERS ? `${found.slice(0, MAX_SHOWN_CHARACTERS)}...` : found;
    super(`${problem}. The lines that it seems to mean are now:\n${now}`);
  }
}

/**
 * Puts `newString` in place of the piece of `content` that `oldString` quotes, also when the quote is slightly off.
 * A quote that could mean several places fails, unless all of them are wanted. `findTextAsRead` answers the text in which
 * the quote was read, where that is known.
 */
export async function replace(
  content: string,
  oldString: string,
  newString: string,
  replaceAll = false,
  findTextAsRead: (quote: string) => string | undefined = () => undefined,
): Promise<string> {
  if (oldString === newString) throw new Error('oldString and newString must be different');
  const forgetsLineEnd = oldString.endsWith('\n') && /\S$/.test(newString) && oldString !== `${newString}\n`;
  // Whoever means to draw the next line up quotes it.
  if (forgetsLineEnd && !replaceAll)
    return replace(content, oldString, `${newString}\n`, false, findTextAsRead);
  const slice = new TimeSlice();
  const lines = await TextLines.index(content, slice);
  let places = await findPlaces(lines, oldString, slice, replaceAll);
  let isTelling: ((line: string) => boolean) | undefined;
  if (places.length === 0 && !replaceAll) {
    const changed = await findChangedQuote(lines, quotedLines(oldString), slice);
    places = changed.places;
    isTelling = changed.isTelling;
  }
  if (!places[0]) throw await refuseQuote(lines, oldString, slice);
  if (places.length > 1) throw new AmbiguousQuoteError(lines, places);
  if (!replaceAll && cutsChange(lines, places[0], oldString, newString)) {
    throw new ChangedQuoteError(CUT, lines.around(places[0]));
  }
  const place = replaceAll ? places[0] : lines.withIndentation(places[0], newString);
  const found = content.slice(place.start, place.end);
  const plain = found.replaceAll('\r\n', '\n');
  // What stood beside the quote when that was read is something else.
  const others = plain === oldString ? undefined : findTextAsRead(oldString)?.split(oldString);
  if (others?.some((text) => text.includes(plain))) throw new ChangedQuoteError(NOT_FOUND, found);
  // Who escapes a quote has escaped the new text, too.
  const escaped = plain === resolveEscapes(oldString) ? resolveEscapes(newString) : undefined;
  const literal = plain === oldString ? newString : escaped;
  const written = literal ?? adapt(found, oldString, newString, isTelling);
  if (written === undefined) throw await refuseQuote(lines, oldString, slice, place);

  const pieces = replaceAll
    ? content.split(withAnyLineEnds(found))
    : [content.slice(0, place.start), content.slice(place.end)];
  const isCrLf = found.includes('\r\n') && !/(?<!\r)\n/.test(found);
  const newLines = isCrLf ? written.replaceAll(/\r?\n/g, '\r\n') : written;
  // A tolerant match ends before the line end that the quote has named, which goes with its line.
  const leavesLineEnd = literal === undefined && oldString.endsWith('\n') && newString === '';
  return pieces.reduce((done, rest) => done + newLines + (leavesLineEnd ? rest.replace(/^\r?\n/, '') : rest));
}

/**
 * Whether the quote ends, or begins, within a word that the edit changes, or before further words of its last line, which it
 * does not know: of `replicas: 10` nobody means to change `replicas: 1`.
 */
function cutsChange(lines: TextLines, place: Place, quote: string, newString: string): boolean {
  const { before, behind } = lines.besides(place);
  const changes = (edgeOf: (text: string) => string | undefined) => edgeOf(quote) !== edgeOf(newString);
  if (quote.includes('\n') && /^\s+\S/.test(behind) && changes(lastLine)) return true;
  return (/^\w/.test(behind) && changes(lastWord)) || (/\w$/.test(before) && changes(firstWord));
}

const firstWord = (text: string) => /^\s*(\w*)/.exec(text)?.[1];
const lastWord = (text: string) => /\w*$/.exec(lastLine(text))?.[0];
const lastLine = (text: string) => text.trimEnd().split('\n').at(-1)!;

/** What comes in place of text that the quote does not have as it is, without its last line end; undefined where that is unsure. */
function adapt(
  found: string,
  quote: string,
  newString: string,
  isTelling?: (line: string) => boolean,
): string | undefined {
  const namesLineEnd = quote.endsWith('\n') || newString === '';
  const wanted = namesLineEnd ? quotedLines(newString) : newString.split('\n');
  const adapted = carryOver(found.split('\n'), quotedLines(quote), wanted, isTelling);
  if (adapted) return adapted.join('\n');
  const isBrokenOtherwise = !isTelling && wordLines(found) !== wordLines(quote);
  return isBrokenOtherwise && indentationOf(found) === indentationOf(quote) ? wanted.join('\n') : undefined;
}

/** Shows the lines that the quote seems to mean with all that somebody has added between them; else those of `place`. */
async function refuseQuote(lines: TextLines, quote: string, slice: TimeSlice, place?: Place): Promise<Error> {
  const { places } = await findChangedQuote(lines, quotedLines(quote), slice, true);
  const meant = places[0] ?? place;
  return meant ? new ChangedQuoteError(NOT_FOUND, lines.around(meant)) : new Error(NOT_FOUND);
}

const wordLines = (text: string) => text.split('\n').map(collapseWhiteSpace).filter(Boolean).join('\n');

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
