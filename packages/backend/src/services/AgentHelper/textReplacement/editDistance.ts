const WORD_BITS = 32;
const ASCII_CODES = 128;
/** Words computed between two pauses: well below a millisecond. */
const WORDS_PER_STEP = 100_000;

/**
 * Measures how far other texts are from one text: the least number of characters to insert, delete or replace.
 * Computes 32 rows of the classic table at once (Myers 1999); what depends on the one text alone is prepared once.
 */
export class EditDistance {
  readonly text: string;
  readonly #words: number;
  /** For each character the rows of the text that hold it, as bits. */
  readonly #asciiRows: Int32Array;
  readonly #otherRows = new Map<number, Int32Array>();
  readonly #noRows: Int32Array;
  readonly #increases: Int32Array;
  readonly #decreases: Int32Array;

  constructor(text: string) {
    this.text = text;
    this.#words = Math.ceil(text.length / WORD_BITS);
    this.#asciiRows = new Int32Array(ASCII_CODES * this.#words);
    this.#noRows = new Int32Array(this.#words);
    this.#increases = new Int32Array(this.#words);
    this.#decreases = new Int32Array(this.#words);
    for (let row = 0; row < text.length; row++) {
      const code = text.charCodeAt(row);
      const word = row >>> 5;
      if (code < ASCII_CODES) this.#asciiRows[code * this.#words + word] |= 1 << (row & 31);
      else {
        const rows = this.#otherRows.get(code) ?? new Int32Array(this.#words);
        rows[word] |= 1 << (row & 31);
        this.#otherRows.set(code, rows);
      }
    }
  }

  /** Pauses now and then, since two long lines take a while. One measurement at a time. */
  *to(other: string): Generator<undefined, number> {
    if (this.#words === 0) return other.length;
    this.#increases.fill(-1);
    this.#decreases.fill(0);
    const step = Math.ceil(WORDS_PER_STEP / this.#words);
    let distance = this.text.length;
    for (let column = 0; column < other.length; column += step) {
      if (column > 0) yield;
      distance += this.#readColumns(other, column, Math.min(column + step, other.length));
    }
    return distance;
  }

  /** Goes on with some characters of the other text; answers by how much they change the distance. */
  #readColumns(other: string, from: number, to: number): number {
    const words = this.#words;
    const increases = this.#increases;
    const decreases = this.#decreases;
    const lastRow = 1 << ((this.text.length - 1) & 31);
    let change = 0;
    for (let column = from; column < to; column++) {
      const code = other.charCodeAt(column);
      const isAscii = code < ASCII_CODES;
      const rows = isAscii ? this.#asciiRows : (this.#otherRows.get(code) ?? this.#noRows);
      const base = isAscii ? code * words : 0;
      // How the value changes from the last column to this one, at the row above the current word.
      let carry = 1;
      for (let word = 0; word < words; word++) {
        const same = rows[base + word];
        const up = increases[word];
        const down = decreases[word];
        const vertical = same | down;
        const equal = carry < 0 ? same | 1 : same;
        const horizontal = ((((equal & up) + up) | 0) ^ up) | equal;
        const plus = down | ~(horizontal | up);
        const minus = up & horizontal;
        const lastBit = word === words - 1 ? lastRow : 1 << 31;
        const shiftedPlus = (plus << 1) | (carry > 0 ? 1 : 0);
        const shiftedMinus = (minus << 1) | (carry < 0 ? 1 : 0);
        increases[word] = shiftedMinus | ~(vertical | shiftedPlus);
        decreases[word] = shiftedPlus & vertical;
        carry = (plus & lastBit) !== 0 ? 1 : (minus & lastBit) !== 0 ? -1 : 0;
      }
      change += carry;
    }
    return change;
  }
}
