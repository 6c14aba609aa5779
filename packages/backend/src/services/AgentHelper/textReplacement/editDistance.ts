const WORD_BITS = 32;
const ASCII_CODES = 128;
/** Words computed in one step: well below a millisecond. */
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
  #other = '';
  #nextColumn = 0;
  #distance = 0;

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

  /** Begins to measure; `advance` does the work. */
  start(other: string): void {
    this.#other = other;
    this.#nextColumn = 0;
    this.#distance = this.text.length;
    this.#increases.fill(-1);
    this.#decreases.fill(0);
  }

  /** Answers whether the distance is known; two long lines take several steps. */
  advance(): boolean {
    const from = this.#nextColumn;
    const to = Math.min(from + Math.ceil(WORDS_PER_STEP / Math.max(this.#words, 1)), this.#other.length);
    this.#distance += this.#words === 0 ? to - from : this.#readColumns(this.#other, from, to);
    this.#nextColumn = to;
    return to === this.#other.length;
  }

  /** 1 for equal texts, 0 for texts without a common character, and for two empty ones, which say nothing. */
  get similarity(): number {
    const length = Math.max(this.text.length, this.#other.length);
    return length === 0 ? 0 : 1 - this.#distance / length;
  }

  /** Goes on with some characters of the other text; answers by how much they change the distance. */
  #readColumns(other: string, from: number, to: number): number {
    const words = this.#words;
    const asciiRows = this.#asciiRows;
    const increases = this.#increases;
    const decreases = this.#decreases;
    const lastWord = words - 1;
    const lastRow = (this.text.length - 1) & 31;
    let change = 0;
    for (let column = from; column < to; column++) {
      const code = other.charCodeAt(column);
      const isAscii = code < ASCII_CODES;
      const rows = isAscii ? asciiRows : (this.#otherRows.get(code) ?? this.#noRows);
      const base = isAscii ? code * words : 0;
      // How this column differs from the one before it, at the row above the current word.
      let plusCarry = 1;
      let minusCarry = 0;
      for (let word = 0; word < words; word++) {
        const same = rows[base + word];
        const up = increases[word];
        const down = decreases[word];
        const equal = same | minusCarry;
        const horizontal = ((((equal & up) + up) | 0) ^ up) | equal;
        const plus = down | ~(horizontal | up);
        const minus = up & horizontal;
        const shiftedPlus = (plus << 1) | plusCarry;
        const vertical = same | down;
        increases[word] = (minus << 1) | minusCarry | ~(vertical | shiftedPlus);
        decreases[word] = shiftedPlus & vertical;
        const row = word === lastWord ? lastRow : 31;
        plusCarry = (plus >>> row) & 1;
        minusCarry = (minus >>> row) & 1;
      }
      change += plusCarry - minusCarry;
    }
    return change;
  }
}
