import { copyFileSync, readFileSync, statSync } from 'node:fs';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { SettingsStorage } from '../../services/settings/SettingsStore.ts';
import { replaceFileSync } from '../../util/disk/replaceFile.ts';

const log = logger('NodeSettingsService');

/** A settings document in a file that people may edit at any time. */
export class SettingsFile implements SettingsStorage {
  readonly path: string;
  /** What the server has read or written last. */
  #known = '';

  constructor(path: string) {
    this.path = path;
  }

  /** Another one for each time that the file is written; empty while there is none. */
  get version(): string {
    const stats = statSync(this.path, { throwIfNoEntry: false });
    return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : '';
  }

  /** Whether somebody else has written it since. */
  get isEdited(): boolean {
    const { version } = this;
    return version !== '' && version !== this.#known;
  }

  read(): string | undefined {
    this.#known = this.version;
    return this.#known ? readFileSync(this.path, 'utf8') : undefined;
  }

  write(text: string): void {
    replaceFileSync(this.path, text);
    this.#known = this.version;
  }

  setAside(failure?: unknown): void {
    if (failure) log.warn('Failed to parse settings.json, fallback to defaults:', failure);
    const keptPath = `${this.path}.corrupt-${Date.now()}`;
    copyFileSync(this.path, keptPath);
    log.warn(`The file is kept as ${keptPath}.`);
  }
}
