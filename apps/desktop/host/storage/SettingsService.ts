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
  readonly #file: JsonStoreFile;
  /** What a patch leaves to be done, by the block that asks for it. */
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
    this.#file = file;
  }

  /**
   * A Zavio key in the patch goes to that tool, which keeps it; the document never does. A layout, which each tab and
   * divider writes again, holds nobody up.
   */
  override setSettings(patch: SettingsPatch): void {
    const { layout } = patch;
    if (layout && Object.keys(patch).length === 1) {
      super.setSettings(patch, (text) =>
        this.#handOn(layout, 'Writing the layout', this.#file.writeTextSoon(text)),
      );
      return;
    }
    super.setSettings(patch);
    const { apiKey } = asRecord(patch.zavio);
    if (typeof apiKey !== 'string' || !apiKey.trim()) return;
    this.#handOn(patch.zavio!, 'Adding the Zavio key', this.#addZavioKey(apiKey));
  }

  /** Settles when nothing is left to be done for a patch, and fails with the words of what has failed. */
  async settled({ zavio, layout }: SettingsPatch): Promise<void> {
    for (const block of [zavio, layout]) if (block) await this.#handOffs.get(block);
  }

  #handOn(block: object, what: string, work: Promise<void>): void {
    this.#handOffs.set(block, work);
    log.inBackground(what, work);
  }

  async #addZavioKey(apiKey: string): Promise<void> {
    const { binaryPath, keyLabel } = this.getSettings().zavio;
    const { ok, error } = await applyZavioApiKey(apiKey, binaryPath, keyLabel);
    if (!ok) throw new Error(`The Zavio key was not added: ${error}`);
  }
}
