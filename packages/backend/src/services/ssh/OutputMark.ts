import { randomUUID } from 'node:crypto';

/** Tells where the output of a command begins: the start files of a Unix shell may print something before it runs. */
export class OutputMark {
  readonly #text: string = randomUUID();

  /** The command with the mark before all that it prints. */
  before(command: string): string {
    return `printf %s ${this.#text}; ${command}`;
  }

  /** What a command has printed; all of the output where its shell knows no `printf`. */
  behind(output: string): string {
    const start = output.indexOf(this.#text);
    return start === -1 ? output : output.slice(start + this.#text.length);
  }

  /** The same for an output that is read as it comes; nothing without the mark. */
  async *streamBehind(output: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    let isFound = false;
    let seen = Buffer.alloc(0);
    for await (const chunk of output) {
      if (isFound) {
        yield chunk;
        continue;
      }
      seen = Buffer.concat([seen.subarray(-this.#text.length), chunk]);
      const start = seen.indexOf(this.#text);
      if (start === -1) continue;
      isFound = true;
      const rest = seen.subarray(start + this.#text.length);
      if (rest.length > 0) yield rest;
    }
  }
}
