/** The RC4 cipher, which current cryptography libraries no longer offer; broken for any new use. */
export class Rc4 {
  readonly #state = Uint8Array.from({ length: 256 }, (_, index) => index);
  #i = 0;
  #j = 0;

  constructor(key: Uint8Array) {
    for (let i = 0, j = 0; i < 256; i++) {
      j = (j + this.#state[i]! + key[i % key.length]!) & 255;
      this.#swap(i, j);
    }
  }

  /** Encrypts or decrypts the next bytes: each has its place in the stream. */
  update(data: Uint8Array): Buffer {
    const result = Buffer.allocUnsafe(data.length);
    const state = this.#state;
    for (let at = 0; at < data.length; at++) {
      this.#i = (this.#i + 1) & 255;
      this.#j = (this.#j + state[this.#i]!) & 255;
      this.#swap(this.#i, this.#j);
      result[at] = data[at]! ^ state[(state[this.#i]! + state[this.#j]!) & 255]!;
    }
    return result;
  }

  #swap(i: number, j: number): void {
    const state = this.#state;
    const value = state[i]!;
    state[i] = state[j]!;
    state[j] = value;
  }
}
