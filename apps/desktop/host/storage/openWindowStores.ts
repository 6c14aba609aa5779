import type { OpenPath } from '@tovrel/backend/util/disk/requireOpenPath.ts';
import { DesktopAppSettingsMigration } from './DesktopAppSettingsMigration.ts';
import { SettingsService } from './SettingsService.ts';
import { ThemeConfigStore } from './ThemeConfigStore.ts';
import { UiSettingsStore } from './UiSettingsStore.ts';

/** What a window needs before it opens: its bounds and its colours. */
export interface WindowStores {
  readonly settingsService: SettingsService;
  readonly uiSettingsStore: UiSettingsStore;
  readonly themeConfigStore: ThemeConfigStore;
  /** What was wrong with the files, until a window has taken it. */
  readonly settingsNotices: string[];
}

export async function openWindowStores(
  userDataDir: string,
  storeDir: string,
  openPath: OpenPath,
): Promise<WindowStores> {
  const migration = new DesktopAppSettingsMigration(userDataDir);
  migration.run();
  const themeConfigStore = new ThemeConfigStore(storeDir, openPath);
  await themeConfigStore.loadCustomThemes();
  return {
    settingsService: new SettingsService(userDataDir),
    uiSettingsStore: new UiSettingsStore(userDataDir),
    themeConfigStore,
    settingsNotices: migration.notices,
  };
}
