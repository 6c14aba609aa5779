/*
 * Keeps the windows' settings in memory with one JSON file behind them. What the file holds and
 * what a patch brings both pass through migrateUiSettings, so the held document is a complete one
 * with repaired values. Listeners receive the whole new document, not the patch.
 */
import { deepMerge } from '@tovrel/backend/services/settings/deepMerge.ts';
import type { UiSettings, UiSettingsPatch } from '@tovrel/shared/settings/uiSettings.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { JsonStoreFile } from './JsonStoreFile.ts';
import { migrateUiSettings } from './migrateUiSettings.ts';

const log = logger('UiSettingsStore');

export const UI_SETTINGS_STORE_NAME = 'korvash-ui-settings';

/** The settings that only the windows use. A change that cannot be written does not count. */
export class UiSettingsStore {
  readonly #file: JsonStoreFile;
  readonly #changed = new Listeners<[UiSettings]>();
  #held: UiSettings;

  constructor(userDataDir: string) {
    this.#file = new JsonStoreFile(userDataDir, UI_SETTINGS_STORE_NAME);
    this.#held = migrateUiSettings(
      log.attempt('Reading the UI settings', undefined, () => this.#file.read()),
    );
  }

  getSettings(): UiSettings {
    return this.#held;
  }

  setSettings(patch: UiSettingsPatch): void {
    const changed = migrateUiSettings(deepMerge(this.#held, patch));
    // The write has to come before the two lines below: if it throws, the held settings stay as
    // they were and no listener hears of a change.
    this.#file.write(changed);
    this.#held = changed;
    this.#changed.notify(changed);
  }

  /** Answers a function that removes the listener. */
  onChange(listener: (settings: UiSettings) => void): () => void {
    return this.#changed.add(listener);
  }
}
