import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';

/** How a service that keeps its records in the settings reaches them. */
export interface SettingsAccess {
  getSettings(): BackendSettings;
  setSettings(patch: SettingsPatch): void;
  /** Receives the document after each change, before `broadcastSettings` does. */
  onSettingsChanged?(settings: BackendSettings): void;
  broadcastSettings?(settings: BackendSettings): void;
}

/** Writes the patch, and lets everybody know. */
export function changeSettings(access: SettingsAccess, patch: SettingsPatch): void {
  access.setSettings(patch);
  announceSettings(access);
}

export function announceSettings(access: SettingsAccess): void {
  const settings = access.getSettings();
  access.onSettingsChanged?.(settings);
  access.broadcastSettings?.(settings);
}
