import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import type { Services } from './buildServices.ts';

/** How a service that keeps its records in the settings reads and writes them, and lets everybody know. */
export function settingsAccess({ agentService, gatewayService, settingsService }: Services) {
  return {
    getSettings: () => settingsService.getSettings(),
    setSettings: (patch: SettingsPatch) => settingsService.setSettings(patch),
    onSettingsChanged: (settings: BackendSettings) => agentService.updateSettings(settings),
    broadcastSettings: (settings: BackendSettings) =>
      gatewayService.broadcastRaw('settings:updated', settings),
  };
}
