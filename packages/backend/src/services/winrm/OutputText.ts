import { StringDecoder } from 'node:string_decoder';

/** Of longer outputs the end is kept: a host can send more in two minutes than a process should hold. */
const MAX_LENGTH = 10_000_000;

/** The text of one output stream, put together from pieces that may end within a character. */
export class OutputText {
  readonly #decoder = new StringDecoder('utf8');
  #text = '';

  /** Takes the next bytes and answers the text that they complete. */
  decode(bytes: Uint8Array): string {
    return this.append(this.#decoder.write(bytes));
  }

  append(text: string): string {
    this.#text += text;
    // Cutting costs a copy, so it waits until there is as much to drop as to keep.
    if (this.#text.length > 2 * MAX_LENGTH) this.#text = this.#text.slice(-MAX_LENGTH);
    return text;
  }

  toString(): string {
    return this.#text;
  }
}
