import type { ExperimentalFlags } from './settings.ts';

export const DEFAULT_GATEWAY_PORT = 17888;

export const DEFAULT_RECURSION_LIMIT = 200;

/** The context limit, in tokens, of a model of which nobody has said it. */
export const DEFAULT_MAX_TOKENS = 200_000;

/** The provider's public endpoint, for model entries without a base URL. */
export const DEFAULT_OPENAI_BASE_URL = 'https://api.openai.com/v1';

export const DEFAULT_EXPERIMENTAL_FLAGS: Readonly<ExperimentalFlags> = Object.freeze({
  runtimeThinkingCorrectionEnabled: true,
  taskFinishGuardEnabled: true,
  firstTurnThinkingModelEnabled: false,
  execCommandActionModelEnabled: true,
  writeStdinActionModelEnabled: true,
});
