/*
 * Decides which experimental flags a run uses: the set locked in its context when that is
 * complete, otherwise the one normalized from the settings. The keys of DEFAULT_EXPERIMENTAL_FLAGS
 * define what complete means.
 */
import { normalizeExperimentalFlags } from '@tovrel/shared/settings/agentSettingSlots.ts';
import type { ExperimentalFlags } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_EXPERIMENTAL_FLAGS } from '@tovrel/shared/settings/settingsDefaults.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/** The switches of a run's optional behaviours; fixed while the session is locked to its model profile. */
export type RunExperimentalFlags = ExperimentalFlags;

interface SettingsWithFlags {
  experimental?: Partial<Record<keyof RunExperimentalFlags, unknown>>;
}

export function getRunExperimentalFlagsFromSettings(
  settings: SettingsWithFlags | null | undefined,
): RunExperimentalFlags {
  return normalizeExperimentalFlags(settings?.experimental, DEFAULT_EXPERIMENTAL_FLAGS);
}

export function isRunExperimentalFlags(value: unknown): value is RunExperimentalFlags {
  // Names come from the defaults, so a flag added there makes every locked set stored without it
  // incomplete. Extra keys do no harm.
  const names = Object.keys(DEFAULT_EXPERIMENTAL_FLAGS);
  return isPlainObject(value) && names.every((name) => typeof value[name] === 'boolean');
}

export function resolveRunExperimentalFlags(
  context: { lockedExperimentalFlags?: unknown } | null | undefined,
  settings: SettingsWithFlags | null | undefined,
): RunExperimentalFlags {
  const locked = context?.lockedExperimentalFlags;
  // All or nothing: a locked set that lacks one flag is dropped whole, not filled up from the
  // settings.
  return isRunExperimentalFlags(locked) ? locked : getRunExperimentalFlagsFromSettings(settings);
}
