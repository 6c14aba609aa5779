/*
 * Builds a settings patch with one model and one profile from environment variables, each trimmed
 * of surrounding blanks.
 */
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_MAX_TOKENS } from '@tovrel/shared/settings/settingsDefaults.ts';

/**
 * The profile refers to the model by this id and `activeProfileId` to the profile, so each must be
 * the same in both places.
 */
const MODEL_ID = 'default-model';
const PROFILE_ID = 'default-profile';

/** A first model as the environment names it; without a model name there is none. */
export function bootstrapPatchFromEnv(environment: NodeJS.ProcessEnv = process.env): SettingsPatch {
  const model = environment.KORBACKEND_MODEL?.trim() ?? '';
  const apiKey = environment.KORBACKEND_API_KEY?.trim() ?? '';
  const baseUrl = environment.KORBACKEND_BASE_URL?.trim() ?? '';
  // A name of blanks alone counts as missing; the key and the address are then ignored too.
  if (!model) return {};
  return {
    model,
    apiKey,
    baseUrl,
    models: {
      items: [
        {
          id: MODEL_ID,
          name: model,
          model,
          apiKey,
          baseUrl,
          maxTokens: DEFAULT_MAX_TOKENS,
          structuredOutputMode: 'auto',
          supportsStructuredOutput: false,
          supportsObjectToolChoice: false,
        },
      ],
      profiles: [{ id: PROFILE_ID, name: 'Default Profile', globalModelId: MODEL_ID }],
      activeProfileId: PROFILE_ID,
    },
  };
}
