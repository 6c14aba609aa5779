import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { SecretProtector } from '../../services/security/SecretProtector.ts';
import { bootstrapPatchFromEnv } from '../../services/settings/bootstrapPatchFromEnv.ts';
import { type SettingsStorage, SettingsStore } from '../../services/settings/SettingsStore.ts';
import { replaceFileSync } from '../../util/disk/replaceFile.ts';

const log = logger('NodeSettingsService');

/** The headless server's settings: one JSON file in its data directory, first seeded from the environment. */
export class NodeSettingsService extends SettingsStore {
  readonly #path: string;

  constructor(dataDir: string, protector = new SecretProtector(dataDir)) {
    const path = join(dataDir, 'settings.json');
    super(settingsFile(path), protector, bootstrapPatchFromEnv);
    this.#path = path;
  }

  getSettingsPath(): string {
    return this.#path;
  }
}

function settingsFile(path: string): SettingsStorage {
  return {
    read() {
      try {
        return readFileSync(path, 'utf8');
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
      }
    },
    write(text) {
      replaceFileSync(path, text, { flush: true });
    },
    setAside(failure) {
      if (failure) log.warn('Failed to parse settings.json, fallback to defaults:', failure);
      const keptPath = `${path}.corrupt-${Date.now()}`;
      copyFileSync(path, keptPath);
      log.warn(`The file is kept as ${keptPath}.`);
    },
  };
}
