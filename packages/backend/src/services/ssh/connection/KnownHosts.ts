import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { replaceFileSoon, textOnItsWay } from '../../../util/disk/replaceFile.ts';

const log = logger('SSH');

/** Host keys by address, each as its type and its base64 text. */
type KnownKeys = Record<string, string[]>;

/**
 * The host keys that servers have shown so far. A server's first key is accepted and remembered; from then on the
 * server must show a key that is known. The file is read at every check, so that removing an entry by hand takes
 * effect at once. Without a file the keys last as long as the process.
 */
export class KnownHosts {
  readonly #file: string | undefined;
  #keys: KnownKeys = {};

  constructor(file?: string) {
    this.#file = file;
  }

  /** Fails when `key` is not among the keys that are known for the address; answers whether there are any. */
  check(address: string, key: Buffer): boolean {
    const known = this.#read()[address];
    if (!known || known.length === 0) return false;
    if (known.includes(describeKey(key))) return true;
    throw new Error(
      `The host key of ${address} has changed, so this may be another machine that wants your password. ` +
        `It now shows ${fingerprint(key)}. If the machine was reinstalled, remove its entry from ` +
        `${this.#file ?? 'the known host keys'} and connect again.`,
    );
  }

  /** Makes `keys` the known keys of the address. */
  remember(address: string, keys: readonly Buffer[]): void {
    const all = this.#read();
    const described = keys.map(describeKey).sort();
    if (described.join() === all[address]?.join()) return;
    this.#keys = { ...all, [address]: described };
    if (!this.#file) return;
    // Forty new hosts at once do not wait for the disk, one after the other.
    log.inBackground(
      `Saving the host key of ${address}`,
      replaceFileSoon(this.#file, `${JSON.stringify(this.#keys, null, 2)}\n`),
    );
  }

  #read(): KnownKeys {
    if (!this.#file) return this.#keys;
    let text: string;
    try {
      text = textOnItsWay(this.#file) ?? readFileSync(this.#file, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
      throw error;
    }
    const keys = parseKnownKeys(text);
    if (!keys) throw new Error(`${this.#file} does not hold a table of known host keys. Mend or remove it.`);
    return keys;
  }
}

function parseKnownKeys(text: string): KnownKeys | undefined {
  try {
    const keys: unknown = JSON.parse(text);
    const isTable =
      typeof keys === 'object' &&
      keys !== null &&
      Object.values(keys).every(
        (list) => Array.isArray(list) && list.every((key) => typeof key === 'string'),
      );
    return isTable ? (keys as KnownKeys) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The name under which a host's keys are kept: as the user named it, behind its own jump hosts, because private
 * addresses stand for other machines in other networks.
 */
export function knownHostAddress({ host, port, jumpHost }: SshEndpointConfig): string {
  const address = `${host.includes(':') ? `[${host}]` : host.toLowerCase()}:${port}`;
  return jumpHost ? `${address} via ${knownHostAddress(jumpHost)}` : address;
}

function describeKey(key: Buffer): string {
  const typeLength = key.readUInt32BE(0);
  return `${key.toString('latin1', 4, 4 + typeLength)} ${key.toString('base64')}`;
}

function fingerprint(key: Buffer): string {
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
}
