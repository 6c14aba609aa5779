import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';

/** How a service that keeps its records in the settings reaches them. */
export interface SettingsAccess {
  getSettings(): BackendSettings;
  /** Lets an edit of the stored document by hand count; hosts whose document nobody edits have none. */
  takeUpEdits?(): void;
  setSettings(patch: SettingsPatch): void;
  /** Receives the document after each change, before `broadcastSettings` does. */
  onSettingsChanged?(settings: BackendSettings): void;
  broadcastSettings?(settings: BackendSettings): void;
}

/**
 * The one way to change a part of the settings by what stands there: `change` receives them as they hold at that moment.
 * It answers a patch, which everybody learns of, or nothing where nothing is to change.
 */
export function changeSettings(
  access: SettingsAccess,
  change: (settings: BackendSettings) => SettingsPatch | undefined,
): void {
  access.takeUpEdits?.();
  const patch = change(access.getSettings());
  if (!patch) return;
  access.setSettings(patch);
  announceSettings(access);
}

export function announceSettings(access: SettingsAccess): void {
  const settings = access.getSettings();
  access.onSettingsChanged?.(settings);
  access.broadcastSettings?.(settings);
}
