/*
 * Keeps access tokens as salted scrypt hashes in one JSON file and checks presented tokens against
 * them. Each operation reads the records afresh through EditedFile, drops malformed ones and sorts
 * the rest; creating and deleting then write the whole list back. Between such a read and its
 * write there must be no await, or another call on this store could change the file in between and
 * lose its change. The slow hash therefore comes before the read.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { AccessTokenSummary, CreatedAccessToken } from '@tovrel/shared/gateway/accessTokens.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { EditedFile } from '../util/disk/EditedFile.ts';
import { OWNER_ONLY } from '../util/disk/OWNER_ONLY.ts';
import { parseJsonObject } from '../util/disk/parseJsonFile.ts';
import { singleLine } from '../util/text/singleLine.ts';
import { TokenHasher } from './TokenHasher.ts';

const FILE_SCHEMA_VERSION = 1;
const TOKEN_NAME_MAX_LENGTH = 64;

interface AccessTokenRecord extends AccessTokenSummary {
  /** Salt and hash in base64; the token itself is stored nowhere. */
  tokenSalt: string;
  tokenHash: string;
}

export interface AccessTokenIdentity {
  id: string;
  name: string;
}

/** Keeps the named tokens that let remote clients into the gateway. */
export class FileAccessTokenStore {
  readonly file: EditedFile;
  /**
   * One hasher for the store, so that all its calls share one queue and the remembered hashes.
   */
  readonly #hasher = new TokenHasher();

  constructor(filePath: string) {
    // A new file starts as a document with an empty list, readable and writable by its owner
    // alone.
    this.file = new EditedFile(filePath, { firstText: () => serialize([]), mode: OWNER_ONLY });
  }

  getStorageFilePath(): string {
    return this.file.path;
  }

  /** The tokens, newest first. */
  async list(): Promise<AccessTokenSummary[]> {
    return this.#read().map(toSummary);
  }

  /** Creates a token and answers its value, which cannot be had again. */
  async create(name: string): Promise<CreatedAccessToken> {
    const tokenName = singleLine(name);
    if (tokenName === '') throw new Error('Token name is required.');
    // The length is that of the tidied name: 64 characters pass, 65 do not.
    if (tokenName.length > TOKEN_NAME_MAX_LENGTH) {
      throw new Error(`Token name must be <= ${TOKEN_NAME_MAX_LENGTH} characters.`);
    }
    const token = `kors_at_${randomBytes(24).toString('base64url')}`;
    const salt = randomBytes(16);
    // This takes long enough for somebody else to change the file, which is read after it and written at once.
    const hash = await this.#hasher.hash(token, salt);
    const records = this.#read();
    // Case does not count, so "ops" is refused beside "Ops". The check needs the list read after
    // the hash; an earlier one could miss a name taken meanwhile.
    if (records.some((record) => record.name.toLowerCase() === tokenName.toLowerCase())) {
      throw new Error(`Token name already exists: ${tokenName}`);
    }
    const record: AccessTokenRecord = {
      id: `atk_${randomBytes(12).toString('base64url')}`,
      name: tokenName,
      createdAt: Date.now(),
      tokenSalt: salt.toString('base64'),
      tokenHash: hash.toString('base64'),
    };
    // Sorting is stable, so of two tokens created in the same millisecond the new one stays in
    // front.
    this.#write([record, ...records]);
    return { ...toSummary(record), token };
  }

  /** Answers whether there was such a token. */
  async delete(id: string): Promise<boolean> {
    const deleted = id.trim();
    if (deleted === '') return false;
    const records = this.#read();
    const kept = records.filter((record) => record.id !== deleted);
    // An unknown id leaves the file unwritten.
    if (kept.length === records.length) return false;
    this.#write(kept);
    return true;
  }

  /**
   * False means that no record matched; a file that cannot be read or parsed rejects instead.
   */
  async verify(token: string): Promise<boolean> {
    return (await this.identify(token)) !== undefined;
  }

  /** Tells which stored token the presented one is. */
  async identify(token: string): Promise<AccessTokenIdentity | undefined> {
    const presented = token.trim();
    if (presented === '') return undefined;
    // Each record has its own salt, so the presented token is hashed once per record until one
    // matches: with three records a wrong token takes three hashes, save those the hasher
    // remembers.
    for (const record of this.#read()) {
      // A record that cannot be checked opens nothing, and the others still count.
      const matches = await this.#matches(presented, record).catch(() => false);
      if (matches) return { id: record.id, name: record.name };
    }
    return undefined;
  }

  async #matches(presented: string, { tokenSalt, tokenHash }: AccessTokenRecord): Promise<boolean> {
    const expected = Buffer.from(tokenHash, 'base64');
    const actual = await this.#hasher.hash(presented, Buffer.from(tokenSalt, 'base64'));
    // timingSafeEqual throws on buffers of different lengths, so the lengths are compared first.
    // The comparison itself takes equally long wherever the bytes differ.
    return actual.length === expected.length && timingSafeEqual(actual, expected);
  }

  #read(): AccessTokenRecord[] {
    try {
      return this.file.read((text) => normalizeRecords(parseJsonObject(text)));
    } catch (cause) {
      // A disk's own failure speaks for itself.
      if (Object.hasOwn(cause as Error, 'code')) throw cause;
      throw new Error('Access token storage file is invalid JSON.', { cause });
    }
  }

  #write(records: AccessTokenRecord[]): void {
    this.file.write(serialize(records));
  }
}

function serialize(records: AccessTokenRecord[]): string {
  // toSorted makes a copy and leaves the caller's array in its order.
  const document = { schemaVersion: FILE_SCHEMA_VERSION, tokens: records.toSorted(newestFirst) };
  return JSON.stringify(document, null, 2);
}

/**
 * Anything but an array counts as no tokens, and the schema version is not looked at. Copying the
 * five fields by name drops whatever else a record holds, so the next write leaves that out too.
 */
function normalizeRecords({ tokens }: PlainObject): AccessTokenRecord[] {
  return (Array.isArray(tokens) ? tokens : [])
    .filter(isRecord)
    .map(({ id, name, createdAt, tokenSalt, tokenHash }) => ({ id, name, createdAt, tokenSalt, tokenHash }))
    .sort(newestFirst);
}

/**
 * Number.isFinite converts nothing, so a time stored as text is refused as well; sorting relies on
 * real numbers.
 */
function isRecord(value: unknown): value is AccessTokenRecord {
  if (!isPlainObject(value)) return false;
  const { id, name, createdAt, tokenSalt, tokenHash } = value;
  return (
    [id, name].every((text) => typeof text === 'string' && text.trim() !== '') &&
    Number.isFinite(createdAt) &&
    [tokenSalt, tokenHash].every((text) => typeof text === 'string' && text !== '')
  );
}

function newestFirst(a: AccessTokenRecord, b: AccessTokenRecord): number {
  // Positive when b is younger: with a from 1000 and b from 2000 the result is 1000, and b goes
  // first.
  return b.createdAt - a.createdAt;
}

/**
 * Picks the fields by name, because the record passed in may also carry salt and hash, which must
 * not reach a caller.
 */
function toSummary({ id, name, createdAt }: AccessTokenSummary): AccessTokenSummary {
  return { id, name, createdAt };
}
