import { SecretProtector } from '@tovrel/backend/services/security/SecretProtector.ts';
import { SettingsStore } from '@tovrel/backend/services/settings/SettingsStore.ts';
import { applyZavioApiKey } from '@tovrel/backend/services/settings/zavioKeys.ts';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { JsonStoreFile } from './JsonStoreFile.ts';

const log = logger('SettingsService');

export const BACKEND_SETTINGS_STORE_NAME = 'korvash-backend-settings';

/** The desktop's settings. A change that cannot be written does not count: the window that asked takes it back too. */
export class SettingsService extends SettingsStore {
  readonly #handOffs = new WeakMap<object, Promise<void>>();

  constructor(userDataDir: string) {
    const file = new JsonStoreFile(userDataDir, BACKEND_SETTINGS_STORE_NAME);
    const storage = {
      read() {
        const document = file.read();
        return document && JSON.stringify(document, null, 2);
      },
      write: (text: string) => file.writeText(text),
      // The start-up's repair has set aside what can be; what is still there is left alone, and never written over.
      setAside() {},
    };
    super(storage, new SecretProtector(userDataDir));
  }

  /** A Zavio key in the patch goes to that tool, which keeps it; the document never does. */
  override setSettings(patch: SettingsPatch): void {
    super.setSettings(patch);
    const { apiKey } = asRecord(patch.zavio);
    if (typeof apiKey !== 'string' || !apiKey.trim()) return;
    const handOff = this.#addZavioKey(apiKey);
    this.#handOffs.set(patch.zavio!, handOff);
    log.inBackground('Adding the Zavio key', handOff);
  }

  /** Settles when the tool has taken the key of a patch that was written, and fails with its words when it has not. */
  async zavioHandOff({ zavio }: SettingsPatch): Promise<void> {
    if (zavio) await this.#handOffs.get(zavio);
  }

  async #addZavioKey(apiKey: string): Promise<void> {
    const { binaryPath, keyLabel } = this.getSettings().zavio;
    const { ok, error } = await applyZavioApiKey(apiKey, binaryPath, keyLabel);
    if (!ok) throw new Error(`The Zavio key was not added: ${error}`);
  }
}
