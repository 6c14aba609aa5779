import type { GatewayService } from '@tovrel/backend/services/Gateway/GatewayService.ts';
import type { UiSettings } from '@tovrel/shared/settings/uiSettings.ts';
import type { PowerSaveBlocker } from '../shell/DesktopShell.ts';
import type { UiSettingsStore } from '../storage/UiSettingsStore.ts';
import { SleepBlockerService } from './SleepBlockerService.ts';

/** A machine that sleeps in the middle of a run breaks its terminals and model calls. Answers a function that ends it. */
export function blockSleepDuringRuns(
  blocker: PowerSaveBlocker,
  uiSettings: UiSettingsStore,
  gateway: GatewayService,
): () => void {
  const service = new SleepBlockerService(blocker);
  const follow = ({ runtime }: UiSettings) => service.setEnabled(runtime.preventSleepWhileRunning);
  follow(uiSettings.getSettings());
  const stopFollowingSettings = uiSettings.onChange(follow);
  const stopFollowingRuns = gateway.onRunStateChanged(({ activeCount }) =>
    service.setReasonActive('agent-running', activeCount > 0),
  );
  return () => {
    stopFollowingSettings();
    stopFollowingRuns();
    service.dispose();
  };
}
