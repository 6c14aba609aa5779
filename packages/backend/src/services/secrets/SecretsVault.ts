import { randomBytes } from 'node:crypto';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';
import { decryptSecret, encryptSecret, NONCE_BYTES } from '../security/secretCipher.ts';
import { deriveVaultKey } from './deriveVaultKey.ts';

const log = logger('SecretsVault');

const KEY_PATTERN = /^[A-Za-z0-9][\w./-]{0,127}$/;
const SECRET_REFERENCE = /^\$\{secret:([^}]+)\}$/;

export type VaultAction = 'set' | 'get' | 'delete' | 'list';

/** All that may be shown of a secret. */
export interface SecretMetadata {
  key: string;
  labels?: Record<string, string>;
  createdAt: number;
  updatedAt: number;
}

interface Entry extends SecretMetadata {
  blob: string;
}

export interface SecretsVaultOptions {
  /** Without one, or with an empty one, the vault is locked for life. */
  masterKey?: string;
  salt?: Uint8Array;
  now?: () => number;
  randomBytes?: (size: number) => Uint8Array;
  onAudit?: (action: VaultAction, key: string) => void;
}

/** Named secrets, encrypted, in memory only. */
export class SecretsVault {
  readonly #entries = new Map<string, Entry>();
  readonly #changed = new Listeners();
  readonly #key: Buffer | undefined;
  readonly #now: () => number;
  readonly #randomBytes: (size: number) => Uint8Array;
  readonly #onAudit: SecretsVaultOptions['onAudit'];

  constructor(options: SecretsVaultOptions = {}) {
    this.#key = options.masterKey ? deriveVaultKey(options.masterKey, options.salt) : undefined;
    this.#now = options.now ?? Date.now;
    this.#randomBytes = options.randomBytes ?? randomBytes;
    this.#onAudit = options.onAudit;
  }

  unlocked(): boolean {
    return this.#key !== undefined;
  }

  /** Calls the listener after each `set` and `delete`; answers a function that ends this. */
  onDidChange(listener: () => void): () => void {
    return this.#changed.add(listener);
  }

  /** Stores or replaces a secret; without labels it keeps those that it has. */
  set(key: string, value: string, labels?: Record<string, string>): void {
    if (typeof key !== 'string' || !KEY_PATTERN.test(key)) throw new Error(`invalid secret key: ${key}`);
    if (typeof value !== 'string' || value === '') throw new Error('secret value must be a non-empty string');
    const blob = encryptSecret(this.#requireKey(), this.#randomBytes(NONCE_BYTES), value);
    const now = this.#now();
    const { labels: oldLabels, createdAt = now } = this.#entries.get(key) ?? {};
    this.#entries.set(key, { key, blob, labels: copyLabels(labels) ?? oldLabels, createdAt, updatedAt: now });
    this.#audit('set', key);
    this.#changed.notify();
  }

  /** For the program's own use: the value goes into no log, event or answer. */
  get(key: string): string {
    const entry = this.#entries.get(key);
    if (!entry) throw new Error(`secret not found: ${key}`);
    this.#audit('get', key);
    return decryptSecret(this.#requireKey(), entry.blob);
  }

  has(key: string): boolean {
    return this.#entries.has(key);
  }

  delete(key: string): boolean {
    if (!this.#entries.delete(key)) return false;
    this.#audit('delete', key);
    this.#changed.notify();
    return true;
  }

  list({ labelKey, labelValue }: { labelKey?: string; labelValue?: string } = {}): SecretMetadata[] {
    this.#audit('list', '*');
    const isWanted = ({ labels = {} }: Entry) =>
      !labelKey ||
      (Object.hasOwn(labels, labelKey) && (labelValue === undefined || labels[labelKey] === labelValue));
    return [...this.#entries.values()]
      .filter(isWanted)
      .map(({ key, labels, createdAt, updatedAt }) =>
        present({ key, labels: copyLabels(labels), createdAt, updatedAt }),
      )
      .sort((a, b) => a.key.localeCompare(b.key));
  }

  size(): number {
    return this.#entries.size;
  }

  /** Replaces each value that is exactly a secret reference; one that dangles fails the whole. */
  resolveEnv(env: Record<string, string>): Record<string, string> {
    return Object.fromEntries(
      Object.entries(env).map(([name, value]) => {
        const key = SECRET_REFERENCE.exec(value)?.[1];
        return [name, key === undefined ? value : this.get(key)];
      }),
    );
  }

  exportEncrypted(): string {
    return JSON.stringify({ version: 1, entries: [...this.#entries.values()] });
  }

  /** Takes the entries of an export as they are, also while locked; answers their number. */
  importEncrypted(json: string): number {
    let document: unknown;
    try {
      document = JSON.parse(json);
    } catch {
      throw new Error('invalid secrets vault export (not JSON)');
    }
    const { entries } = asRecord(document);
    if (!Array.isArray(entries)) throw new Error('invalid secrets vault export (no entries)');
    let count = 0;
    for (const { key, blob, labels, createdAt, updatedAt } of entries.map(asRecord)) {
      if (typeof key !== 'string' || typeof blob !== 'string') continue;
      const times = { createdAt: Number(createdAt) || 0, updatedAt: Number(updatedAt) || 0 };
      this.#entries.set(key, { key, blob, labels: copyLabels(labels), ...times });
      count++;
    }
    return count;
  }

  #requireKey(): Buffer {
    if (!this.#key) throw new Error('secrets vault is locked — provide a master key');
    return this.#key;
  }

  #audit(action: VaultAction, key: string): void {
    log.attempt('audit', undefined, () => this.#onAudit?.(action, key));
  }
}

function copyLabels(labels: unknown): Record<string, string> | undefined {
  if (!isPlainObject(labels)) return undefined;
  return Object.fromEntries(Object.entries(labels).map(([name, value]) => [name, String(value)]));
}
