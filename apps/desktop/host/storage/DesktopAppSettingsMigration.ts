import { existsSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { SecretMembers } from '@tovrel/backend/services/security/SecretMembers.ts';
import { SecretProtector } from '@tovrel/backend/services/security/SecretProtector.ts';
import { UNREADABLE_SETTINGS } from '@tovrel/backend/services/settings/defaultSettings.ts';
import { findLostBlocks } from '@tovrel/backend/services/settings/findLostBlocks.ts';
import { migrateBackendSettings } from '@tovrel/backend/services/settings/migrateBackendSettings.ts';
import { SETTINGS_SECRETS } from '@tovrel/backend/services/settings/settingsSecrets.ts';
import { datedBackupPath } from '@tovrel/backend/util/disk/datedBackupPath.ts';
import { OWNER_ONLY } from '@tovrel/backend/util/disk/OWNER_ONLY.ts';
import { parseJsonFile } from '@tovrel/backend/util/disk/parseJsonFile.ts';
import { replaceFileSync } from '@tovrel/backend/util/disk/replaceFile.ts';
import { describeUnknownMode } from '@tovrel/shared/tools/commandPolicy.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { JsonStoreFile, keepAs } from './JsonStoreFile.ts';
import { migrateUiSettings } from './migrateUiSettings.ts';
import { BACKEND_SETTINGS_STORE_NAME } from './SettingsService.ts';
import { sanitizeSettingsJsonFile } from './sanitizeSettingsJsonFile.ts';
import { UI_SETTINGS_STORE_NAME } from './UiSettingsStore.ts';

const log = logger('DesktopAppSettingsMigration');

/** Earlier versions kept the backend's and the windows' settings in this one store. */
export const LEGACY_SETTINGS_STORE_NAME = 'korvash-settings';

/** Brings the settings files into a form that the stores can open, at every start. It deletes nothing of a user's. */
export class DesktopAppSettingsMigration {
  /** What the user should know of it, as sentences. */
  readonly notices: string[] = [];
  readonly #userDataDir: string;
  readonly #resetPaths = new Set<string>();

  constructor(userDataDir: string) {
    this.#userDataDir = userDataDir;
  }

  run(): void {
    const backend = new JsonStoreFile(this.#userDataDir, BACKEND_SETTINGS_STORE_NAME);
    const ui = new JsonStoreFile(this.#userDataDir, UI_SETTINGS_STORE_NAME);
    const legacyPath = new JsonStoreFile(this.#userDataDir, LEGACY_SETTINGS_STORE_NAME).path;
    for (const path of [backend.path, ui.path, legacyPath]) this.#sanitizeSettingsFile(path);

    const hasLegacy = existsSync(legacyPath);
    const legacy = hasLegacy ? this.#readLegacyRaw(legacyPath) : undefined;
    const secrets = new SecretMembers(new SecretProtector(this.#userDataDir), SETTINGS_SECRETS);
    const written = [
      this.#rewrite(backend, (stored) => {
        const known = this.#resetPaths.has(backend.path) ? UNREADABLE_SETTINGS : stored;
        const unknownMode = describeUnknownMode(known?.commandPolicyMode);
        if (unknownMode) this.notices.push(`${unknownMode} Settings → Security changes it.`);
        return secrets.protect(migrateBackendSettings(secrets.reveal(known), legacy));
      }),
      this.#rewrite(ui, (stored) => migrateUiSettings(stored, legacy)),
    ];
    if (this.#resetPaths.has(backend.path)) {
      this.notices.push(
        'The command policy mode is Safe now: the agent runs only what your rules allow. Settings → Security changes it.',
      );
    }
    if (secrets.unreadableCount > 0) {
      this.notices.push(
        'Some saved passwords or keys cannot be read: credentials.key is not the one that they were saved with. Bring that file back, or enter them anew.',
      );
    }
    // Until both stores hold its values, the next start must find it again.
    if (hasLegacy && written.every(Boolean)) this.#backupAndCleanupLegacy(legacyPath, legacy !== undefined);
  }

  #sanitizeSettingsFile(path: string): void {
    const result = sanitizeSettingsJsonFile(path);
    if (result.outcome === 'quarantined-corrupt') {
      log.warn(
        `Settings file was corrupt (BOM + invalid JSON); quarantined to ${result.backupPath} and reset to defaults.`,
      );
      this.#tellOfReset(path, result.backupPath);
    } else if (result.outcome === 'bom-stripped') {
      log.warn(
        'Settings file had a UTF-8 BOM (an external tool rewrote it); stripped so the app can read it.',
      );
    } else if (result.outcome === 'error') {
      log.warn('Failed to sanitize settings file:', result.error);
    }
  }

  #readLegacyRaw(path: string): unknown {
    try {
      const text = readFileSync(path, 'utf8').trim();
      return text === '' ? undefined : parseJsonFile(text);
    } catch (error) {
      log.warn('Failed to parse legacy settings file:', error);
      return undefined;
    }
  }

  /** Answers whether the file holds the migrated document now. */
  #rewrite(store: JsonStoreFile, migrate: (stored: PlainObject | undefined) => object): boolean {
    try {
      const stored = this.#open(store);
      const document = migrate(stored);
      this.#keepWhatIsLost(store.path, findLostBlocks(stored, document));
      store.write(document);
      store.removeDrafts();
      return true;
    } catch (error) {
      log.warn('Failed to write settings file:', error);
      this.notices.push(
        `${store.path} cannot be written (${messageOf(error)}). Changes to its settings are not saved.`,
      );
      return false;
    }
  }

  #keepWhatIsLost(path: string, lost: string[]): void {
    if (lost.length === 0) return;
    const keptPath = datedBackupPath(path);
    replaceFileSync(keptPath, readFileSync(path, 'utf8'), { mode: OWNER_ONLY });
    this.notices.push(
      `This version cannot use all of ${basename(path)} (${lost.join(', ')}). The file is kept as ${keptPath}.`,
    );
  }

  #open(store: JsonStoreFile): PlainObject | undefined {
    try {
      return store.read();
    } catch (error) {
      log.warn('Settings store failed to open; quarantining and resetting:', error);
      this.#tellOfReset(store.path, store.setAside());
      return undefined;
    }
  }

  #backupAndCleanupLegacy(path: string, wasRead: boolean): void {
    try {
      const backupPath = datedBackupPath(path);
      keepAs(path, backupPath);
      log.info(`Legacy settings backed up to ${backupPath} and cleaned up.`);
      const outcome = wasRead ? 'were taken over' : 'could not be read';
      this.notices.push(
        `The settings of an earlier version ${outcome}. Their file is kept as ${backupPath}.`,
      );
    } catch (error) {
      log.warn('Failed to backup/cleanup legacy settings file:', error);
    }
  }

  #tellOfReset(path: string, keptPath: string): void {
    this.#resetPaths.add(path);
    this.notices.push(
      `${basename(path)} could not be read, so its settings start from their defaults. The file is kept as ${keptPath}.`,
    );
  }
}
