import type {
  BackendSettings,
  ModelCapabilityRecord,
  ModelItem,
  ModelProfile,
} from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_MAX_TOKENS } from '@tovrel/shared/settings/settingsDefaults.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { ChatModel } from './chatModel.ts';

/** The request fields that the runtime sets itself and never takes from settings. */
export const RUNTIME_OWNED_REQUEST_PARAMS: ReadonlySet<string> = new Set([
  'model',
  'messages',
  'tools',
  'tool_choice',
  'stream',
  'stream_options',
  'apiKey',
  'baseURL',
  'n',
]);

export interface ReadFileSupport {
  /** Whether every model of a session takes images. */
  image: boolean;
}

export function createChatModel(
  item: Pick<ModelItem, 'model' | 'apiKey' | 'baseUrl' | 'maxTokens' | 'requestParams'>,
  temperature: number,
  profile: Pick<ModelProfile, 'requestParams'> | null,
): ChatModel {
  const { model, apiKey, baseUrl, maxTokens } = item;
  return new ChatModel({
    model,
    apiKey,
    baseUrl,
    maxTokens,
    temperature,
    requestParams: resolveRequestParams(item, profile),
  });
}

/** The user's extra request fields: those of the model entry win over those of the profile. */
export function resolveRequestParams(
  item: Pick<ModelItem, 'requestParams'>,
  profile: Pick<ModelProfile, 'requestParams'> | null,
): Record<string, unknown> {
  return { ...sanitizeRequestParams(profile?.requestParams), ...sanitizeRequestParams(item.requestParams) };
}

export function sanitizeRequestParams(params: unknown): Record<string, unknown> {
  if (!isPlainObject(params)) return {};
  return Object.fromEntries(
    Object.entries(params).filter(
      ([key, value]) =>
        key !== '' &&
        !RUNTIME_OWNED_REQUEST_PARAMS.has(key) &&
        value !== null &&
        ['string', 'number', 'boolean', 'object'].includes(typeof value),
    ),
  );
}

export function getMaxTokensForModel(
  modelName: string | undefined,
  settings: Pick<BackendSettings, 'models'> | null | undefined,
): number {
  if (!settings || !modelName || modelName === 'unknown') return DEFAULT_MAX_TOKENS;
  const { items } = settings.models;
  const item = items.find(({ model }) => model === modelName) ?? items.find(({ name }) => name === modelName);
  return typeof item?.maxTokens === 'number' ? item.maxTokens : DEFAULT_MAX_TOKENS;
}

/** A model that was never probed counts as able to take images. */
export function computeReadFileSupport(
  ...profiles: (ModelCapabilityRecord | null | undefined)[]
): ReadFileSupport {
  return { image: profiles.every((profile) => !profile || profile.imageInputs === true) };
}
