import { chmodSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { OWNER_ONLY } from '@tovrel/backend/util/disk/OWNER_ONLY.ts';
import { parseJsonObject } from '@tovrel/backend/util/disk/parseJsonFile.ts';
import { replaceFileSoon, replaceFileSync } from '@tovrel/backend/util/disk/replaceFile.ts';
import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';

/** A named store: one JSON object in one file of the user-data directory, never half-written. */
export class JsonStoreFile {
  readonly path: string;
  /** What the file holds, as far as this process knows. */
  #text: string | undefined;
  /** Why the file could not be read, until it can be or is set aside: nobody may write over it. */
  #unreadable: unknown;

  constructor(directory: string, name: string) {
    this.path = join(directory, `${name}.json`);
  }

  /** Undefined when there is no file; fails when it cannot be read or holds no JSON object. */
  read(): PlainObject | undefined {
    try {
      const text = readFileSync(this.path, 'utf8');
      const document = parseJsonObject(text);
      [this.#text, this.#unreadable] = [text, undefined];
      return document;
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
      [this.#text, this.#unreadable] = [undefined, isMissing ? undefined : error];
      if (isMissing) return undefined;
      throw error;
    }
  }

  write(document: object): void {
    this.writeText(JSON.stringify(document, null, 2));
  }

  writeText(text: string): void {
    this.#requireReadable();
    if (text === this.#text) return;
    replaceFileSync(this.path, text, { mode: OWNER_ONLY });
    this.#text = text;
  }

  /** Resolves when the text, or a later one, is on the disk. */
  async writeTextSoon(text: string): Promise<void> {
    this.#requireReadable();
    this.#text = undefined;
    await replaceFileSoon(this.path, text, { mode: OWNER_ONLY });
  }

  #requireReadable(): void {
    if (this.#unreadable)
      throw new Error(`${this.path} cannot be read and is left as it is.`, { cause: this.#unreadable });
  }

  /** Makes room for a new document; answers where the old one is now. */
  setAside(): string {
    const keptPath = quarantine(this.path);
    [this.#text, this.#unreadable] = [undefined, undefined];
    return keptPath;
  }

  /** Removes what hosts that were killed in the middle of a write have left beside the file. */
  removeDrafts(): void {
    const directory = dirname(this.path);
    for (const name of readdirSync(directory)) {
      if (name.startsWith(`${basename(this.path)}.tmp-`)) rmSync(join(directory, name), { force: true });
    }
  }
}

export function quarantine(path: string): string {
  const keptPath = `${path}.corrupt-${Date.now()}`;
  keepAs(path, keptPath);
  return keptPath;
}

/** Moves a settings file out of the way; it may hold passwords in clear, so it becomes its owner's alone. */
export function keepAs(path: string, keptPath: string): void {
  const status = statSync(path);
  if (status.isFile() && status.uid === process.getuid?.()) chmodSync(path, OWNER_ONLY);
  renameSync(path, keptPath);
}
