const MAX_STEPS = 1000;
/** Of all that a field's steps have removed and inserted: whole files can be replaced, again and again. */
const MAX_CHARS = 10_000_000;
/** Texts are compared by such slices, so that a key in a long one costs next to nothing. */
const SLICE = 10_000;

interface Step<Place> {
  at: number;
  removed: string;
  inserted: string;
  placeBefore: Place;
  placeAfter: Place;
}

/** A change to make to the field, and where the caret is to stand then. */
export interface Replay<Place> {
  at: number;
  removed: string;
  inserted: string;
  place: Place;
}

/** The edits of one text field, of which undo takes back a word at a time. */
export class TextHistory<Place> {
  #text: string;
  #place: Place;
  #steps: Step<Place>[] = [];
  /** How many of the steps are done; the later ones can be done again. */
  #done = 0;

  constructor(text: string, place: Place) {
    this.#text = text;
    this.#place = place;
  }

  /** To be told before each edit. A text that something else has put into the field has no history. */
  begin(text: string, place: Place): void {
    this.#place = place;
    if (text === this.#text) return;
    this.#text = text;
    this.#steps = [];
    this.#done = 0;
  }

  /** To be told after each edit. */
  note(text: string, place: Place): void {
    const change = changeBetween(this.#text, text);
    if (change) {
      const step = { ...change, placeBefore: this.#place, placeAfter: place };
      const last = this.#steps[this.#done - 1];
      const merged = this.#done === this.#steps.length && last && merge(last, step);
      this.#steps.splice(merged ? this.#done - 1 : this.#done, Infinity, merged || step);
      this.#forgetOldest();
      this.#done = this.#steps.length;
    }
    this.#text = text;
    this.#place = place;
  }

  undo(): Replay<Place> | undefined {
    if (this.#done === 0) return undefined;
    const { at, removed, inserted, placeBefore } = this.#steps[--this.#done];
    return this.#replay({ at, removed: inserted, inserted: removed, place: placeBefore });
  }

  redo(): Replay<Place> | undefined {
    if (this.#done === this.#steps.length) return undefined;
    const { at, removed, inserted, placeAfter } = this.#steps[this.#done++];
    return this.#replay({ at, removed, inserted, place: placeAfter });
  }

  #replay(replay: Replay<Place>): Replay<Place> {
    const { at, removed, inserted, place } = replay;
    this.#text = this.#text.slice(0, at) + inserted + this.#text.slice(at + removed.length);
    this.#place = place;
    return replay;
  }

  #forgetOldest(): void {
    let [kept, chars] = [0, 0];
    for (const { removed, inserted } of this.#steps.toReversed()) {
      chars += removed.length + inserted.length;
      if (kept === MAX_STEPS || chars > MAX_CHARS) break;
      kept++;
    }
    this.#steps.splice(0, this.#steps.length - kept);
  }
}

/** What one text has in place of a part of the other. */
function changeBetween(
  before: string,
  after: string,
): { at: number; removed: string; inserted: string } | undefined {
  if (before === after) return undefined;
  const shorter = Math.min(before.length, after.length);
  const at = commonLength(shorter, (from, to) => before.slice(from, to) === after.slice(from, to));
  const tail = commonLength(
    shorter - at,
    (from, to) =>
      before.slice(before.length - to, before.length - from) ===
      after.slice(after.length - to, after.length - from),
  );
  return {
    at,
    removed: copyOf(before.slice(at, before.length - tail)),
    inserted: copyOf(after.slice(at, after.length - tail)),
  };
}

/** A mere slice keeps the whole text that it was cut from in memory. */
function copyOf(slice: string): string {
  return ` ${slice}`.slice(1);
}

function commonLength(limit: number, isSame: (from: number, to: number) => boolean): number {
  let length = 0;
  for (let slice = SLICE; slice >= 1; slice /= 100)
    while (length + slice <= limit && isSame(length, length + slice)) length += slice;
  return length;
}

/** Letters that follow one another are one step, up to the next word; so are those that Backspace takes away. */
function merge<Place>(last: Step<Place>, next: Step<Place>): Step<Place> | undefined {
  const { placeBefore } = last;
  const isTyped = next.inserted.length === 1 && !next.removed && !last.removed;
  const startsWord = /[\n\t]/.test(next.inserted) || /\s\S$/.test(last.inserted + next.inserted);
  if (isTyped && !startsWord && next.at === last.at + last.inserted.length)
    return { ...next, at: last.at, inserted: last.inserted + next.inserted, placeBefore };
  const isErased = next.removed.length === 1 && !next.inserted && !last.inserted;
  if (isErased && next.at + 1 === last.at)
    return { ...next, removed: next.removed + last.removed, placeBefore };
  return undefined;
}
