import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { ObservabilityInputs } from '../ObservabilityInputs.ts';

/** What every step of the composition is given. */
export interface Surroundings extends ObservabilityInputs {
  log(line: string): void;
  readSettings(): Partial<BackendSettings>;
  /** Makes of the work a function that starts it at once and never fails: watching must not harm what is watched. */
  guarded(name: string, work: () => unknown): () => void;
}

export function surroundingsOf(inputs: ObservabilityInputs): Surroundings {
  function log(line: string): void {
    try {
      inputs.onLog?.(line);
    } catch {
      // There is no other place to say it.
    }
  }
  return {
    ...inputs,
    log,
    readSettings: () => inputs.settingsService?.getSettings() ?? {},
    guarded: (name, work) => () => {
      Promise.try(work).catch((error: unknown) => log(`[observability] ${name} failed: ${messageOf(error)}`));
    },
  };
}
