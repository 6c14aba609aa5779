import type { ExperimentalFlags } from './settings.ts';

export const DEFAULT_GATEWAY_PORT = 17888;

export const DEFAULT_EXPERIMENTAL_FLAGS: Readonly<ExperimentalFlags> = Object.freeze({
  runtimeThinkingCorrectionEnabled: true,
  taskFinishGuardEnabled: true,
  firstTurnThinkingModelEnabled: false,
  execCommandActionModelEnabled: true,
  writeStdinActionModelEnabled: true,
});
