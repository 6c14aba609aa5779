/*
 * Binds three services into one stateless object: reads and writes go to the settings service,
 * news of a change to the agent and the gateway.
 */
import type { SettingsAccess } from '../services/settings/SettingsAccess.ts';
import type { Services } from './buildServices.ts';

/** The access that tells the agent and all clients of each change. */
export function settingsAccess({ agentService, gatewayService, settingsService }: Services): SettingsAccess {
  return {
    getSettings: () => settingsService.getSettings(),
    takeUpEdits: () => settingsService.takeUpEdits(),
    // Does not itself call the two members below, which take the settings to announce.
    setSettings: (patch) => settingsService.setSettings(patch),
    onSettingsChanged: (settings) => agentService.updateSettings(settings),
    broadcastSettings: (settings) => gatewayService.broadcastRaw('settings:updated', settings),
  };
}
