import { join } from 'node:path';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { SecretProtector } from '../../services/security/SecretProtector.ts';
import { bootstrapPatchFromEnv } from '../../services/settings/bootstrapPatchFromEnv.ts';
import { type SettingsListener, SettingsStore } from '../../services/settings/SettingsStore.ts';
import { SettingsFile } from './SettingsFile.ts';

const log = logger('NodeSettingsService');

/** How soon an edit of the file counts: after two looks, since an editor may be in the middle of writing at the first. */
const LOOK_INTERVAL_MS = 1000;

/** The headless server's settings: one JSON file in its data directory, first seeded from the environment. */
export class NodeSettingsService extends SettingsStore {
  readonly #file: SettingsFile;

  constructor(dataDir: string, protector = new SecretProtector(dataDir)) {
    const file = new SettingsFile(join(dataDir, 'settings.json'));
    super(file, protector, bootstrapPatchFromEnv);
    this.#file = file;
  }

  getSettingsPath(): string {
    return this.#file.path;
  }

  override setSettings(patch: SettingsPatch): void {
    // The write would undo an edit that nobody has read.
    this.takeUpEdits();
    super.setSettings(patch);
  }

  /** Lets edits of the file count while the process runs. Answers a function that ends it. */
  followFile(onEdited: SettingsListener): () => void {
    let seen = '';
    const look = () => {
      const before = seen;
      seen = this.#file.version;
      if (seen === before && this.takeUpEdits()) onEdited(this.getSettings());
    };
    const timer = setInterval(() => log.attempt('Looking for edits', undefined, look), LOOK_INTERVAL_MS);
    timer.unref();
    return () => clearInterval(timer);
  }

  override takeUpEdits(): boolean {
    if (!this.#file.isEdited) return false;
    try {
      this.reload();
      log.info('settings.json was edited, which counts from now on.');
      return true;
    } catch (error) {
      log.warn(`settings.json was edited and cannot be read, so nothing has changed: ${messageOf(error)}`);
      this.#file.setAside();
      return false;
    }
  }
}
