import type { ExperimentalFlags } from './settings.ts';

export const DEFAULT_GATEWAY_PORT = 17888;

/** The context window of a model that names none. */
export const DEFAULT_MAX_TOKENS = 200_000;

export const DEFAULT_EXPERIMENTAL_FLAGS: Readonly<ExperimentalFlags> = Object.freeze({
  runtimeThinkingCorrectionEnabled: true,
  taskFinishGuardEnabled: true,
  firstTurnThinkingModelEnabled: false,
  execCommandActionModelEnabled: true,
  writeStdinActionModelEnabled: true,
});
