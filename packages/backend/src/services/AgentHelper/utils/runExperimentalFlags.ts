import { isPlainObject } from '@tovrel/shared/plainObject.ts';
import type { ExperimentalFlags } from '@tovrel/shared/settings.ts';

/** The switches of a run's optional behaviours; fixed while the session is locked to its model profile. */
export type RunExperimentalFlags = ExperimentalFlags;

const DEFAULTS: RunExperimentalFlags = {
  runtimeThinkingCorrectionEnabled: true,
  taskFinishGuardEnabled: true,
  firstTurnThinkingModelEnabled: false,
  execCommandActionModelEnabled: true,
  writeStdinActionModelEnabled: true,
};
const FLAG_NAMES = Object.keys(DEFAULTS) as (keyof RunExperimentalFlags)[];

interface SettingsWithFlags {
  experimental?: Partial<Record<keyof RunExperimentalFlags, unknown>>;
}

/** Only the exact opposite of a default changes it. */
export function getRunExperimentalFlagsFromSettings(
  settings: SettingsWithFlags | null | undefined,
): RunExperimentalFlags {
  const flags = { ...DEFAULTS };
  for (const name of FLAG_NAMES) {
    if (settings?.experimental?.[name] === !DEFAULTS[name]) flags[name] = !DEFAULTS[name];
  }
  return flags;
}

export function isRunExperimentalFlags(value: unknown): value is RunExperimentalFlags {
  return isPlainObject(value) && FLAG_NAMES.every((name) => typeof value[name] === 'boolean');
}

export function resolveRunExperimentalFlags(
  context: { lockedExperimentalFlags?: unknown } | null | undefined,
  settings: SettingsWithFlags | null | undefined,
): RunExperimentalFlags {
  const locked = context?.lockedExperimentalFlags;
  return isRunExperimentalFlags(locked) ? locked : getRunExperimentalFlagsFromSettings(settings);
}
