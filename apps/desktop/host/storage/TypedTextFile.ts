import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY } from '@tovrel/backend/util/disk/OWNER_ONLY.ts';
import { writeWholeFile } from '@tovrel/backend/util/disk/writeWholeFile.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { quarantine } from './JsonStoreFile.ts';

const log = logger('Main');

/** While somebody types, the file is written this often: so much a crash can cost. */
const SAVE_INTERVAL_MS = 300;

/** A JSON file of the user-data directory that holds what somebody is typing, and follows it a moment later. */
export class TypedTextFile {
  readonly #path: string;
  readonly #content: () => unknown;
  readonly #writes = new TurnQueue();
  #timer: NodeJS.Timeout | undefined;

  constructor(directory: string, name: string, content: () => unknown) {
    this.#path = join(directory, `${name}.json`);
    this.#content = content;
  }

  /** Undefined without a file, and for one that holds no JSON, which is set aside. */
  read(): unknown {
    try {
      return JSON.parse(readFileSync(this.#path, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        log.attempt(`Setting ${this.#path} aside`, undefined, () =>
          log.error(`${this.#path} cannot be read and is kept as ${quarantine(this.#path)}:`, error),
        );
      }
      return undefined;
    }
  }

  saveSoon(): void {
    this.#timer ??= setTimeout(
      () => log.inBackground(`Writing ${this.#path}`, this.save()),
      SAVE_INTERVAL_MS,
    );
  }

  /** Resolves when everything is on the disk. */
  save(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#writes.run(() => writeWholeFile(this.#path, JSON.stringify(this.#content()), OWNER_ONLY));
  }
}
