import { createHmac, randomBytes, type ScryptOptions, scrypt } from 'node:crypto';
import { promisify } from 'node:util';

/** The stored hashes depend on these: other values open for no token. */
const HASH_KEY_LENGTH = 32;
const HASH_COST: ScryptOptions = { N: 16384, r: 8, p: 1 };

const REMEMBERED_HASHES = 1000;

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

/**
 * Derives token hashes, which are costly by design. Anyone who can connect can have tokens checked, so the work is
 * done one hash at a time, which leaves the other threads of the pool to files and name look-ups, and a client that
 * shows its token with every request pays only once. The newest request goes first: whoever sends a flood of wrong
 * tokens is soon locked out, and what is left of the flood keeps nobody waiting.
 */
export class TokenHasher {
  readonly #hashes = new Map<string, Buffer>();
  readonly #mapSecret = randomBytes(32);
  readonly #waiting: (() => void)[] = [];
  #isBusy = false;

  async hash(token: string, salt: Buffer): Promise<Buffer> {
    const key = createHmac('sha256', this.#mapSecret).update(salt).update(':').update(token).digest('base64');
    const known = this.#hashes.get(key);
    if (known) return known;
    await this.#takeTurn();
    try {
      return this.#hashes.get(key) ?? (await this.#derive(token, salt, key));
    } finally {
      this.#passTurnOn();
    }
  }

  async #takeTurn(): Promise<void> {
    if (this.#isBusy) await new Promise<void>((resolve) => this.#waiting.push(resolve));
    this.#isBusy = true;
  }

  #passTurnOn(): void {
    const next = this.#waiting.pop();
    if (next) next();
    else this.#isBusy = false;
  }

  async #derive(token: string, salt: Buffer, key: string): Promise<Buffer> {
    const hash = await derive(token, salt, HASH_KEY_LENGTH, HASH_COST);
    this.#hashes.set(key, hash);
    if (this.#hashes.size > REMEMBERED_HASHES) this.#hashes.delete(this.#hashes.keys().next().value!);
    return hash;
  }
}
