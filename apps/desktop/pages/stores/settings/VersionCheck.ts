/*
 * Holds what the host knows about published versions and whether the update dialog is open. A
 * failed request comes back from `orLogged` as null, so the earlier info stays and the progress
 * flag is still cleared.
 */
import type { VersionInfo } from '@tovrel/shared/desktop/system.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';

/** Whether another version than the running one has been published. */
export class VersionCheck {
  versionInfo: VersionInfo | null = null;
  versionCheckInProgress = false;
  showVersionUpdateDialog = false;

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** What the host knew last, without a new check. */
  async loadVersionState(): Promise<void> {
    const info = await orLogged('Failed to load version state', () => korvash.version.getState());
    runInAction(() => {
      this.versionInfo = info ?? this.versionInfo;
    });
  }

  async checkVersion({ showPopupOnVersionChange = true } = {}): Promise<void> {
    // A second call during a check returns at once, without waiting for the result.
    if (this.versionCheckInProgress) return;
    this.versionCheckInProgress = true;
    const info = await orLogged('Failed to check version', () => korvash.version.check());
    runInAction(() => {
      this.versionCheckInProgress = false;
      this.versionInfo = info ?? this.versionInfo;
      // Any difference counts, even a lower published version: 1.2.0 against a running 1.3.0 opens
      // the dialog. A missing `latestVersion` does not.
      const differs = info?.latestVersion && info.latestVersion !== info.currentVersion;
      if (differs && showPopupOnVersionChange) this.showVersionUpdateDialog = true;
    });
  }

  closeVersionUpdateDialog(): void {
    this.showVersionUpdateDialog = false;
  }

  async openVersionDownload(): Promise<void> {
    const url = this.versionInfo?.downloadUrl;
    if (url) await korvash.system.openExternal(url);
  }
}
