const DEFAULT_MAX = 200_000;
const DEFAULT_CHUNK = 16_384;

export interface ChunkedRingBufferOptions {
  /** The most UTF-16 code units that stay. */
  maxSize?: number;
  /** The length of one piece. */
  chunkSize?: number;
}

/**
 * The latest text of a stream up to a fixed size, and the count of everything ever appended. The text is kept in
 * pieces, so that an append costs what the new text costs, not what the kept text would.
 */
export class ChunkedRingBuffer {
  readonly #maxSize: number;
  readonly #chunkSize: number;
  #chunks: string[] = [];
  #retained = 0;
  /** The units of the first piece that have left the buffer. Cutting them off would copy the piece each time. */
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
    let taken = 0;
    const last = this.#chunks.length - 1;
    const lastChunk = this.#chunks[last];
    if (lastChunk !== undefined && lastChunk.length < this.#chunkSize) {
      taken = Math.min(this.#chunkSize - lastChunk.length, data.length);
      this.#chunks[last] = lastChunk + data.slice(0, taken);
    }
    for (; taken < data.length; taken += this.#chunkSize) {
      this.#chunks.push(data.slice(taken, taken + this.#chunkSize));
    }
    this.#evict();
  }

  #evict(): void {
    this.#evicted += Math.max(0, this.#retained - this.#maxSize);
    this.#retained = Math.min(this.#retained, this.#maxSize);
    let dropped = 0;
    while (this.#evicted > 0 && this.#evicted >= this.#chunks[dropped]!.length) {
      this.#evicted -= this.#chunks[dropped++]!.length;
    }
    if (dropped > 0) this.#chunks.splice(0, dropped);
  }

  content(): string {
    return this.contentFrom(0);
  }

  /** The kept text from an absolute offset on; joins only the pieces that hold it. */
  contentFrom(offset: number): string {
    const wanted = Math.min(this.#retained, this.#offset - offset);
    if (wanted <= 0) return '';
    let index = this.#chunks.length;
    let length = 0;
    while (length < wanted) length += this.#chunks[--index]!.length;
    return this.#chunks
      .slice(index)
      .join('')
      .slice(length - wanted);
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
