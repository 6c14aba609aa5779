/** A read of this length is no echo and no prompt: more is probably on its way. */
const LONG_READ = 1024;
/** About a millisecond of work for the emulator. */
const MAX_JOINED_LENGTH = 65_536;

/**
 * Joins the reads of a flood. A pseudo-terminal hands over 4 KB at most, once in a turn of the event loop, and every
 * chunk has its price in the scanners, the emulator and the messages to the windows. Nothing waits for a clock: a
 * short read passes at once, and a long one as soon as a turn has brought no other.
 */
export class ReadJoiner {
  readonly #deliver: (text: string) => void;
  #joined = '';
  #nextLook: NodeJS.Immediate | undefined;

  constructor(deliver: (text: string) => void) {
    this.#deliver = deliver;
  }

  push(read: string): void {
    this.#joined += read;
    if (read.length < LONG_READ || this.#joined.length >= MAX_JOINED_LENGTH) this.flush();
    else this.#nextLook ??= setImmediate(() => this.#flushUnlessGrowing(0));
  }

  /** Passes on what waits. */
  flush(): void {
    clearImmediate(this.#nextLook);
    this.#nextLook = undefined;
    const text = this.#joined;
    this.#joined = '';
    if (text) this.#deliver(text);
  }

  #flushUnlessGrowing(earlierLength: number): void {
    const { length } = this.#joined;
    if (length === earlierLength) this.flush();
    else this.#nextLook = setImmediate(() => this.#flushUnlessGrowing(length));
  }
}
