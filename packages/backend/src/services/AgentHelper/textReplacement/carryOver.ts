import { diffArrays } from 'diff';
import { type Counterpart, indentLike, isIndentedLikeFile } from './indentation.ts';
import { collapseWhiteSpace } from './replacers.ts';

/** One place where the new text differs from the quote. */
interface Change {
  /** The first quoted line that goes, or the one before which new lines come. */
  at: number;
  goes: string[];
  comes: string[];
}

/**
 * Carries the change from `quote` to `wanted` over to `lines`, which hold the quote with other white space, or with
 * lines that somebody has changed since. Only what the two texts differ in changes, and new lines are indented like those
 * that they replace. Undefined where a line that would change stands there no longer, or not as often as quoted.
 *
 * Where `lines` only resemble the quote, they may be others than those that were read. `isTelling` then says which lines stand
 * nowhere else: there must be one, and one among those that go.
 */
export function carryOver(
  lines: readonly string[],
  quote: readonly string[],
  wanted: readonly string[],
  isTelling?: (line: string) => boolean,
): string[] | undefined {
  const places = findCounterparts(quote, lines);
  if (isTelling && !quote.some((line, index) => places.has(index) && isTelling(line))) return;
  const counterparts = quote.map((quoted, index): Counterpart | undefined => {
    const place = places.get(index);
    // A blank line has no depth.
    return place === undefined || quoted.trim() === '' ? undefined : { quoted, standing: lines[place]! };
  });
  const known = counterparts.filter((one) => one !== undefined);
  const isIndented = isIndentedLikeFile(pairWithNewLines(counterparts, quote, wanted));

  const result: string[] = [];
  let copied = 0;
  for (const { at, goes, comes } of findChanges(quote, wanted, isIndented ? trim : trimEnd)) {
    const place = goes.length > 0 ? findRun(places, at, goes.length) : findGap(places, at);
    if (place === undefined || goes.some((line) => count(quote, line) !== count(lines, line))) return;
    if (isTelling && goes.length > 0 && !goes.some(isTelling)) return;
    result.push(...lines.slice(copied, place));
    for (const [offset, line] of comes.entries()) {
      const replaced = offset < goes.length ? counterparts[at + offset] : undefined;
      const beside = replaced ? [replaced] : findBeside(counterparts, at + Math.min(offset, goes.length));
      const indented = isIndented ? line : indentLike(line, beside, known);
      if (indented === undefined) return;
      result.push(beside[0]?.standing.endsWith('\r') ? `${indented.trimEnd()}\r` : indented);
    }
    copied = place + goes.length;
  }
  return [...result, ...lines.slice(copied)];
}

const trim = (line: string) => line.trim();
const trimEnd = (line: string) => line.trimEnd();

function findChanges(
  quote: readonly string[],
  wanted: readonly string[],
  keyOf: (line: string) => string,
): Change[] {
  const changes: Change[] = [];
  let at = 0;
  const comparator = (a: string, b: string) => keyOf(a) === keyOf(b);
  for (const { removed, added, value } of diffArrays([...quote], [...wanted], { comparator })) {
    // What comes follows what it replaces.
    const last = changes.at(-1);
    if (added && last && last.at + last.goes.length === at && last.comes.length === 0) last.comes = value;
    else if (added) changes.push({ at, goes: [], comes: value });
    else if (removed) changes.push({ at, goes: value, comes: [] });
    if (!added) at += value.length;
  }
  return changes;
}

/** The lines of the new text beside those of the quote that they keep or, where they keep none, replace. */
function* pairWithNewLines(
  counterparts: readonly (Counterpart | undefined)[],
  quote: readonly string[],
  wanted: readonly string[],
): Generator<Counterpart & { written: string }> {
  const kept = findCounterparts(quote, wanted);
  for (const [quoted, written] of kept) {
    const counterpart = counterparts[quoted];
    if (counterpart) yield { ...counterpart, written: wanted[written]! };
  }
  for (const { at, goes, comes } of findChanges(quote, wanted, trim)) {
    const counterpart = counterparts[at];
    if (counterpart && goes.length > 0 && comes.length > 0) yield { ...counterpart, written: comes[0]! };
  }
}

/** For each line of `from` that stands in `to` but for white space around it, its index there. */
function findCounterparts(from: readonly string[], to: readonly string[]): Map<number, number> {
  const places = new Map<number, number>();
  let index = 0;
  let place = 0;
  for (const { removed, added, value } of diffArrays(
    from.map(collapseWhiteSpace),
    to.map(collapseWhiteSpace),
  )) {
    if (!removed && !added) for (const offset of value.keys()) places.set(index + offset, place + offset);
    if (!added) index += value.length;
    if (!removed) place += value.length;
  }
  return places;
}

/** The nearest lines above and below a place in the quote. */
function findBeside(counterparts: readonly (Counterpart | undefined)[], at: number): Counterpart[] {
  const isKnown = (one: Counterpart | undefined) => one !== undefined;
  return [counterparts.slice(0, at).findLast(isKnown), counterparts.slice(at).find(isKnown)].filter(isKnown);
}

/** Where the quoted lines from `at` on still stand one behind the other. */
function findRun(places: ReadonlyMap<number, number>, at: number, length: number): number | undefined {
  const start = places.get(at);
  for (let offset = 1; offset < length; offset++) {
    if (start === undefined || places.get(at + offset) !== start + offset) return;
  }
  return start;
}

/** Where a line before the quoted one at `at` would stand. */
function findGap(places: ReadonlyMap<number, number>, at: number): number | undefined {
  const above = places.get(at - 1);
  return above === undefined ? places.get(at) : above + 1;
}

function count(lines: readonly string[], wanted: string): number {
  const words = collapseWhiteSpace(wanted);
  return lines.filter((line) => collapseWhiteSpace(line) === words).length;
}
