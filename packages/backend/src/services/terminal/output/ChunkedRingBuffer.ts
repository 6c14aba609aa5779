const DEFAULT_MAX = 200_000;
const DEFAULT_CHUNK = 16_384;

export interface ChunkedRingBufferOptions {
  /** The most UTF-16 code units that stay. */
  maxSize?: number;
  /** The length of one piece. */
  chunkSize?: number;
}

interface Piece {
  readonly units: Buffer;
  length: number;
}

/**
 * The latest text of a stream up to a fixed size, and the count of everything ever appended. The text is kept in
 * pieces, so that an append costs what the new text costs, not what the kept text would. The pieces lie outside the
 * heap: text that lives just long enough to be moved there would keep the garbage collector busy.
 */
export class ChunkedRingBuffer {
  readonly #maxSize: number;
  readonly #chunkSize: number;
  #chunks: Piece[] = [];
  #spare: Buffer | undefined;
  #retained = 0;
  /** The units of the first piece that have left the buffer. */
  #evicted = 0;
  #offset = 0;

  constructor({ maxSize = DEFAULT_MAX, chunkSize = DEFAULT_CHUNK }: ChunkedRingBufferOptions = {}) {
    this.#maxSize = Math.max(1, maxSize);
    this.#chunkSize = Math.max(256, chunkSize);
  }

  /** The code units ever appended. */
  get offset(): number {
    return this.#offset;
  }

  append(data: string): void {
    this.#offset += data.length;
    this.#retained += data.length;
    for (let taken = 0; taken < data.length; ) {
      const piece = this.#pieceWithRoom();
      const rest = taken === 0 ? data : data.slice(taken);
      const written = piece.units.write(rest, piece.length * 2, 'utf16le') / 2;
      piece.length += written;
      taken += written;
    }
    this.#evict();
  }

  #pieceWithRoom(): Piece {
    const last = this.#chunks.at(-1);
    if (last && last.length < this.#chunkSize) return last;
    const piece = { units: this.#spare ?? Buffer.allocUnsafeSlow(this.#chunkSize * 2), length: 0 };
    this.#spare = undefined;
    this.#chunks.push(piece);
    return piece;
  }

  #evict(): void {
    this.#evicted += Math.max(0, this.#retained - this.#maxSize);
    this.#retained = Math.min(this.#retained, this.#maxSize);
    while (this.#chunks[0] && this.#evicted >= this.#chunks[0].length) {
      this.#evicted -= this.#chunks[0].length;
      this.#spare = this.#chunks.shift()?.units;
    }
  }

  content(): string {
    return this.contentFrom(0);
  }

  /** The kept text from an absolute offset on; reads only the pieces that hold it. */
  contentFrom(offset: number): string {
    let wanted = Math.min(this.#retained, this.#offset - offset);
    let text = '';
    for (let index = this.#chunks.length - 1; wanted > 0; index--) {
      const { units, length } = this.#chunks[index]!;
      const first = Math.max(0, length - wanted);
      text = units.toString('utf16le', first * 2, length * 2) + text;
      wanted -= length - first;
    }
    return text;
  }

  size(): number {
    return this.#retained;
  }

  chunkCount(): number {
    return this.#chunks.length;
  }

  clear(): void {
    this.#chunks = [];
    this.#retained = 0;
    this.#evicted = 0;
    this.#offset = 0;
  }
}

/** A tab's view of its output: reading it never changes it, and only `append` moves the offset. */
export interface RingBufferView {
  readonly content: string;
  offset: number;
  append(data: string): void;
  contentFrom(offset: number): string;
}

export function makeRingBuffer(maxSize: number): RingBufferView {
  const buffer = new ChunkedRingBuffer({ maxSize });
  return {
    get content() {
      return buffer.content();
    },
    get offset() {
      return buffer.offset;
    },
    // Assigning an offset changes nothing, where a missing setter would throw.
    set offset(_value) {},
    append: (data) => buffer.append(data),
    contentFrom: (offset) => buffer.contentFrom(offset),
  };
}
