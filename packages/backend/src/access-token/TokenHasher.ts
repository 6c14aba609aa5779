import { createHmac, randomBytes, type ScryptOptions, scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { TurnQueue } from '../util/TurnQueue.ts';

/** The stored hashes depend on these: other values open for no token. */
const HASH_KEY_LENGTH = 32;
const HASH_COST: ScryptOptions = { N: 16384, r: 8, p: 1 };

const REMEMBERED_HASHES = 1000;

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

/**
 * Derives token hashes, which are costly by design. Anyone who can connect can have tokens checked, so the work is
 * done one hash at a time, which leaves the other threads of the pool to files and name look-ups, and a client that
 * shows its token with every request pays only once.
 */
export class TokenHasher {
  readonly #turns = new TurnQueue();
  readonly #hashes = new Map<string, Buffer>();
  readonly #mapSecret = randomBytes(32);

  async hash(token: string, salt: Buffer): Promise<Buffer> {
    const key = createHmac('sha256', this.#mapSecret).update(salt).update(':').update(token).digest('base64');
    return (
      this.#hashes.get(key) ?? this.#turns.run(() => this.#hashes.get(key) ?? this.#derive(token, salt, key))
    );
  }

  async #derive(token: string, salt: Buffer, key: string): Promise<Buffer> {
    const hash = await derive(token, salt, HASH_KEY_LENGTH, HASH_COST);
    this.#hashes.set(key, hash);
    if (this.#hashes.size > REMEMBERED_HASHES) this.#hashes.delete(this.#hashes.keys().next().value!);
    return hash;
  }
}
