/*
 * Holds which view is in front and which settings section is chosen, as two independent observable
 * values.
 */
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';

export type AppView = 'main' | 'settings' | 'connections' | 'dashboard';

export type SettingsSectionId =
  | 'general'
  | 'theme'
  | 'models'
  | 'security'
  | 'tools'
  | 'skills'
  | 'memory'
  | 'workflow'
  | 'accessTokens'
  | 'runLedger'
  | 'cost'
  | 'alerts'
  | 'oncall'
  | 'cloud'
  | 'pellamar'
  | 'plugins'
  | 'version';

/** What covers the workspace. */
export class Overlays {
  view: AppView = 'main';
  /** Kept while the settings are closed. */
  settingsSection: SettingsSectionId = 'general';

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /**
   * Leaves the section alone, so the settings reopen where they were left.
   */
  show(view: AppView): void {
    this.view = view;
  }

  /**
   * Does not bring the settings forward; that takes `show('settings')` as well.
   */
  setSettingsSection(section: SettingsSectionId): void {
    this.settingsSection = section;
  }
}
