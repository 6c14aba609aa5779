import { SecretProtector } from '@tovrel/backend/services/security/SecretProtector.ts';
import { SettingsStore } from '@tovrel/backend/services/settings/SettingsStore.ts';
import { applyZavioApiKey } from '@tovrel/backend/services/settings/zavioKeys.ts';
import { asRecord } from '@tovrel/shared/plainObject.ts';
import type { SettingsPatch } from '@tovrel/shared/settings.ts';
import { JsonStoreFile } from './JsonStoreFile.ts';

export const BACKEND_SETTINGS_STORE_NAME = 'korvash-backend-settings';

/** The desktop's settings. A change that cannot be written does not count: the window that asked takes it back too. */
export class SettingsService extends SettingsStore {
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
      isAllOrNothing: true,
    };
    super(storage, new SecretProtector(userDataDir));
  }

  /** A Zavio key in the patch goes to that tool, which keeps it; the document never does. */
  override setSettings(patch: SettingsPatch): void {
    const { apiKey, binaryPath, keyLabel } = asRecord(patch.zavio);
    if (isFilled(apiKey)) {
      const saved = this.getSettings().zavio;
      applyZavioApiKey(
        apiKey,
        isFilled(binaryPath) ? binaryPath : saved.binaryPath,
        isFilled(keyLabel) ? keyLabel : saved.keyLabel,
      );
    }
    super.setSettings(patch);
  }
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
