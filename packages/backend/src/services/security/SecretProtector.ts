import { randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { OWNER_ONLY } from '../../util/disk/OWNER_ONLY.ts';
import { decryptSecret, encryptSecret, KEY_BYTES, NONCE_BYTES } from './secretCipher.ts';

const log = logger('SecretProtector');

const KEY_FILE_NAME = 'credentials.key';

/** Begins every protected text; the digit names the layout behind it: base64 of nonce, tag and encrypted text. */
const MARK = 'protected:1:';

/**
 * Keeps credentials unreadable in the files of one data directory. The key lies beside those files, readable by its
 * owner alone, and never enters a backup or an export; without it a protected text stays what it is.
 */
export class SecretProtector {
  readonly #keyPath: string;
  #key: Buffer | undefined;
  #keyFailureIsKnown = false;

  constructor(dataDir: string) {
    this.#keyPath = join(dataDir, KEY_FILE_NAME);
  }

  /** The stored form of `text`; a text that this key has already protected is returned unchanged. */
  protect(text: string): string {
    const key = this.#loadKey() ?? this.#createKey();
    if (text.startsWith(MARK) && decrypt(text, key) !== undefined) return text;
    return MARK + encryptSecret(key, randomBytes(NONCE_BYTES), text);
  }

  /** The text behind a stored form, or undefined when this key cannot read it; a plain text stands for itself. */
  reveal(stored: string): string | undefined {
    if (!stored.startsWith(MARK)) return stored;
    try {
      const key = this.#loadKey();
      return key && decrypt(stored, key);
    } catch (error) {
      if (!this.#keyFailureIsKnown) log.warn('Failed to read the key:', error);
      this.#keyFailureIsKnown = true;
      return undefined;
    }
  }

  #loadKey(): Buffer | undefined {
    if (this.#key) return this.#key;
    let key: Buffer;
    try {
      key = readFileSync(this.#keyPath);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
      throw error;
    }
    if (key.length !== KEY_BYTES) {
      throw new Error(
        `${this.#keyPath} does not hold a key. Restore it from a copy, or delete it to begin with a new key.`,
      );
    }
    this.#key = key;
    return key;
  }

  #createKey(): Buffer {
    mkdirSync(dirname(this.#keyPath), { recursive: true });
    const draft = `${this.#keyPath}.tmp-${process.pid}`;
    writeFileSync(draft, randomBytes(KEY_BYTES), { mode: OWNER_ONLY, flush: true });
    try {
      // A link fails when another process was first, whose key then serves both.
      linkSync(draft, this.#keyPath);
    } catch (error) {
      // Not every file system has links.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') renameSync(draft, this.#keyPath);
    } finally {
      rmSync(draft, { force: true });
    }
    const key = this.#loadKey();
    if (!key) throw new Error(`The key file ${this.#keyPath} vanished while it was created.`);
    return key;
  }
}

function decrypt(stored: string, key: Buffer): string | undefined {
  try {
    return decryptSecret(key, stored.slice(MARK.length));
  } catch {
    // Another key made it, or it was never a protected text.
    return undefined;
  }
}
