import type { TimeSlice } from '../../../util/async/TimeSlice.ts';

const LINES_PER_STEP = 4096;

/** A piece of a text. */
export interface Place {
  start: number;
  /** Behind its last character. */
  end: number;
}

/** A text and the places of its lines; a carriage return belongs to its line, a line feed to none. */
export class TextLines {
  readonly text: string;
  readonly #starts: readonly number[];

  private constructor(text: string, starts: readonly number[]) {
    this.text = text;
    this.#starts = starts;
  }

  static async index(text: string, slice: TimeSlice): Promise<TextLines> {
    const starts = [0];
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', end + 1)) {
      starts.push(end + 1);
      if (starts.length % LINES_PER_STEP === 0) await slice.yieldIfUsedUp();
    }
    return new TextLines(text, starts);
  }

  get count(): number {
    return this.#starts.length;
  }

  /** The line's text from its first to its last character. */
  at(index: number): string {
    return this.run(index, 1);
  }

  /** `count` lines as they stand in the text, without the line feed behind the last. */
  run(from: number, count: number): string {
    const { start, end } = this.placeOf(from, count);
    return this.text.slice(start, end);
  }

  placeOf(from: number, count: number): Place {
    return { start: this.#starts[from]!, end: this.#end(from + count - 1) };
  }

  /** Whether nothing else stands on the lines of a place; it may take in the line ends around it. */
  isWholeLines({ start, end }: Place): boolean {
    const beginsLine =
      start === 0 || this.text[start - 1] === '\n' || /^\r?\n/.test(this.text.slice(start, start + 2));
    return beginsLine && (this.text[end - 1] === '\n' || /^(?:\r?\n|$)/.test(this.text.slice(end, end + 2)));
  }

  /** What else stands on the lines where a place begins and ends. */
  besides({ start, end }: Place): { before: string; behind: string } {
    const lineEnd = this.text[end - 1] === '\n' ? end : this.#end(this.lineOf(end));
    return {
      before: this.text.slice(this.#starts[this.lineOf(start)], start),
      behind: this.text.slice(end, lineEnd),
    };
  }

  /** The lines on which a place stands. */
  around({ start, end }: Place): string {
    const first = this.lineOf(start);
    return this.run(first, this.lineOf(end) - first + 1);
  }

  /** The place of the line's first character that is not white space, or -1. */
  firstInk(index: number): number {
    const end = this.#end(index);
    for (let place = this.#starts[index]; place < end; place++) {
      if (!isWhiteSpace(this.text, place)) return place;
    }
    return -1;
  }

  /** A line may be quoted from its first letter on and written anew with its indentation, which must not double. */
  withIndentation({ start, end }: Place, written: string): Place {
    const line = this.lineOf(start);
    const lineStart = this.#starts[line]!;
    const isWritten = this.firstInk(line) === start && written.startsWith(this.text.slice(lineStart, start));
    return { start: isWritten ? lineStart : start, end };
  }

  /** The line that holds a place of the text. */
  lineOf(place: number): number {
    let low = 0;
    let high = this.count - 1;
    while (low < high) {
      const middle = (low + high + 1) >>> 1;
      if (this.#starts[middle] <= place) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  #end(index: number): number {
    return index + 1 < this.count ? this.#starts[index + 1] - 1 : this.text.length;
  }
}

function isWhiteSpace(text: string, place: number): boolean {
  const code = text.charCodeAt(place);
  if (code < 0x80) return code === 0x20 || (code >= 0x09 && code <= 0x0d);
  return text[place].trim() === '';
}
