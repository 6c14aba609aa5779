import { createSecretMasker } from '../../redaction/secretValues.ts';

/** A line that never ends is passed on in pieces, each time but for its last so many characters. */
const MAX_HELD_LENGTH = 16_384;

/** Masks secrets in a stream of output. It holds back the unfinished line, in which one may have begun. */
export class SecretFilter {
  readonly #mask: (text: string) => string;
  #held = '';

  constructor(secrets: readonly string[]) {
    this.#mask = createSecretMasker(secrets);
  }

  /** What may be written now. */
  take(chunk: string): string {
    const text = this.#mask(this.#held + chunk);
    const end = Math.max(text.lastIndexOf('\n') + 1, text.length - MAX_HELD_LENGTH);
    this.#held = text.slice(end);
    return text.slice(0, end);
  }

  /** What is still held, for the end of the stream. */
  rest(): string {
    const held = this.#held;
    this.#held = '';
    return held;
  }
}
