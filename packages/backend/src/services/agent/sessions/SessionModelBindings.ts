/*
 * Turns a model profile into the set of models, abilities and limits that a session works with,
 * and keeps that set for the session. `ensure` builds a binding on first use through
 * `buildModelBindingFromProfileId`; `find` and `get` only look it up, and `release` drops it. A
 * role without a usable entry is filled by another: action and thinking by the global model,
 * compaction by the thinking model. Fallbacks for failover are listed in the binding and resolved
 * back to entries by `resolveFallbackModelItem`.
 */
import type { BackendSettings, ModelItem, ModelProfile } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_MAX_TOKENS } from '@tovrel/shared/settings/settingsDefaults.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { buildToolsForModel } from '../../AgentHelper/modelTools.ts';
import type { ChatModel } from '../../AgentHelper/utils/client/chatModel.ts';
import {
  computeReadFileSupport,
  createChatModel,
  type ReadFileSupport,
} from '../../AgentHelper/utils/client/modelConfig.ts';
import type { FailoverCandidate } from '../../AgentHelper/utils/client/modelFailover.ts';
import type { DecisionModels } from '../../AgentHelper/utils/modelDecisions.ts';
import { type ModelAdvice, SERVER_MODEL_ADVICE } from './ModelAdvice.ts';

const log = logger('AgentService_v2');

export const GLOBAL_MODEL_TEMPERATURE = 0.7;
export const THINKING_MODEL_TEMPERATURE = 0.2;
const ACTION_MODEL_TEMPERATURE = 0.1;
const COMPACTION_MODEL_TEMPERATURE = 0.2;

/** The models of a chat session while it is locked to a model profile. */
export interface SessionModelBinding extends Required<DecisionModels> {
  profileId: string;
  /** The entries behind `model` and `thinkingModel`, as the user calls them. */
  modelName: string;
  /**
   * Names the entry that really answers, so it is the global model's name when the thinking entry
   * has no key.
   */
  thinkingModelName: string;
  /**
   * In the profile's order, without the global model and without repeats.
   */
  fallbackModels: FailoverCandidate[];
  readFileSupport: ReadFileSupport;
  toolsForModel: FunctionTool[];
  globalMaxTokens: number;
  thinkingMaxTokens: number;
  compactionMaxTokens: number;
}

/**
 * Null stands for settings that are not loaded; building a binding from it fails with a message
 * that says so.
 */
export type ModelSettingsSource = Pick<BackendSettings, 'models'> | null;

/** Holds one binding for each session, from its first run under a profile until the profile is released. */
export class SessionModelBindings {
  readonly #bindings = new Map<string, SessionModelBinding>();

  /**
   * Only the profile id is compared, so changed settings do not reach a session that is already
   * bound until `release` or a switch of profile. If building fails, nothing is set and an earlier
   * binding stays in place.
   */
  ensure(
    sessionId: string,
    profileId: string,
    settings: ModelSettingsSource,
    advice?: ModelAdvice,
  ): SessionModelBinding {
    const current = this.#bindings.get(sessionId);
    if (current?.profileId === profileId) return current;
    const binding = buildModelBindingFromProfileId(profileId, settings, advice);
    this.#bindings.set(sessionId, binding);
    return binding;
  }

  /**
   * For callers that can do without a binding; `get` is for those that need one to exist.
   */
  find(sessionId: string): SessionModelBinding | undefined {
    return this.#bindings.get(sessionId);
  }

  get(sessionId: string): SessionModelBinding {
    const binding = this.#bindings.get(sessionId);
    if (!binding) throw new Error(`Session model binding not found for session: ${sessionId}`);
    return binding;
  }

  release(sessionId: string): void {
    this.#bindings.delete(sessionId);
  }
}

/** The context that every model of the session can take. */
export function getEffectiveMaxTokensFromBinding(binding: SessionModelBinding): number {
  // The action model's limit is left out, as the binding does not carry one. Limits of 100, 50 and
  // 80 give 50.
  return Math.min(binding.globalMaxTokens, binding.thinkingMaxTokens, binding.compactionMaxTokens);
}

/** Fails with what the user has to set when the profile has no usable global model. */
export function buildModelBindingFromProfileId(
  profileId: string,
  settings: ModelSettingsSource,
  advice = SERVER_MODEL_ADVICE,
): SessionModelBinding {
  // Typed as `never`, so it can stand on the right of `??` and leave the value on the left as
  // defined for the lines after it.
  const fail = (reason: string): never => {
    throw new Error(`Cannot initialize session model binding for profile: ${profileId}. ${reason}`);
  };
  const { items, profiles } = settings?.models ?? fail('The settings are not loaded yet.');
  const profile =
    profiles.find(({ id }) => id === profileId) ??
    fail('The settings have no such model profile any more: choose another one there.');
  // A role left unset or set to an empty id finds nothing, as does an id whose entry is gone.
  const findItem = (id: string | undefined) => (id ? items.find((item) => item.id === id) : undefined);
  const globalItem =
    findItem(profile.globalModelId) ?? fail('It names no model that the settings know: choose one there.');
  // The global model is the last resort of every other role, so it alone must have a key; the
  // other roles may lack one and are replaced.
  if (!globalItem.apiKey) fail(`Its model has no key: ${advice.addKey(globalItem.name)}.`);
  // The named entries are kept apart from the keyed ones below: the limits are read from the
  // former, the models are created from the latter.
  const namedThinkingItem = findItem(profile.thinkingModelId);
  const namedCompactionItem = findItem(profile.compactionModelId);
  const actionItem = withKey(findItem(profile.actionModelId));
  const thinkingItem = withKey(namedThinkingItem);
  const compactionItem = withKey(namedCompactionItem);

  // The order matters: the global model substitutes for the action and thinking models, and the
  // finished thinking model, possibly the global one itself, substitutes for compaction.
  const model = createChatModel(globalItem, GLOBAL_MODEL_TEMPERATURE, profile);
  const create = (item: ModelItem | undefined, temperature: number, substitute: ChatModel) =>
    item ? createChatModel(item, temperature, profile) : substitute;
  const thinkingModel = create(thinkingItem, THINKING_MODEL_TEMPERATURE, model);

  // The abilities follow the same substitution as the models, so a flag describes the model that
  // will answer, not the one the profile names.
  const actionFlags = actionItem ?? globalItem;
  const thinkingFlags = thinkingItem ?? globalItem;
  const compactionFlags = compactionItem ?? thinkingFlags;

  // Roles without a usable entry contribute undefined; their substitutes are in the list already.
  const readFileSupport = computeReadFileSupport(
    ...[globalItem, actionItem, thinkingItem, compactionItem].map((item) => item?.profile),
  );
  // A named model counts with its limit even when it lacks the key and another one answers in its place.
  const globalMaxTokens = maxTokensOf(globalItem) ?? DEFAULT_MAX_TOKENS;
  // With global 100, a thinking entry of 50 without a key and no compaction entry, the limits are
  // 100, 50 and 50.
  const thinkingMaxTokens = maxTokensOf(namedThinkingItem) ?? globalMaxTokens;
  return {
    profileId,
    model,
    actionModel: create(actionItem, ACTION_MODEL_TEMPERATURE, model),
    thinkingModel,
    compactionModel: create(compactionItem, COMPACTION_MODEL_TEMPERATURE, thinkingModel),
    modelName: globalItem.name,
    thinkingModelName: (thinkingItem ?? globalItem).name,
    fallbackModels: listFallbackModels(profile, items),
    actionModelSupportsStructuredOutput: actionFlags.supportsStructuredOutput === true,
    actionModelSupportsObjectToolChoice: actionFlags.supportsObjectToolChoice === true,
    thinkingModelSupportsStructuredOutput: thinkingFlags.supportsStructuredOutput === true,
    thinkingModelSupportsObjectToolChoice: thinkingFlags.supportsObjectToolChoice === true,
    compactionModelSupportsStructuredOutput: compactionFlags.supportsStructuredOutput === true,
    compactionModelSupportsObjectToolChoice: compactionFlags.supportsObjectToolChoice === true,
    readFileSupport,
    toolsForModel: buildToolsForModel(readFileSupport),
    globalMaxTokens,
    thinkingMaxTokens,
    compactionMaxTokens: maxTokensOf(namedCompactionItem) ?? thinkingMaxTokens,
  };
}

/** The model entry that a failover candidate stands for; one with a key is preferred. */
export function resolveFallbackModelItem(modelId: string, settings: ModelSettingsSource): ModelItem | null {
  if (!modelId || !settings) return null;
  const { items } = settings.models;
  // As soon as one entry has a key, those without are out of the search, even if the id fits one
  // of them exactly. They are considered only when no entry has a key.
  const keyed = items.filter(({ apiKey }) => apiKey);
  const candidates = keyed.length > 0 ? keyed : items;
  // Each pass goes through the whole list before the next begins, so an id that matches late in
  // the list still beats an earlier entry that matches only by model or name.
  return (
    candidates.find(({ id }) => id === modelId) ??
    candidates.find(({ model }) => model === modelId) ??
    candidates.find(({ name }) => name === modelId) ??
    null
  );
}

function listFallbackModels(profile: ModelProfile, items: readonly ModelItem[]): FailoverCandidate[] {
  // Starts with the global model, as failing over to the model that has just failed would gain
  // nothing.
  const taken = new Set([profile.globalModelId]);
  const fallbacks: FailoverCandidate[] = [];
  // The settings may hold something other than a list here, or entries that are not strings; both
  // are passed over without a warning.
  for (const id of Array.isArray(profile.fallbackModels) ? profile.fallbackModels : []) {
    if (typeof id !== 'string' || id.trim() === '' || taken.has(id)) continue;
    const item = withKey(items.find((candidate) => candidate.id === id));
    if (!item) {
      log.warn('Fallback model is invalid or has no API key — skipping:', {
        profileId: profile.id,
        fallbackModelId: id,
      });
      continue;
    }
    // Marked only once accepted, so an unusable id that is listed twice is warned about twice.
    taken.add(id);
    fallbacks.push({ model: item.model, label: item.name || item.model, itemId: id });
  }
  return fallbacks;
}

/**
 * An empty key counts as none, which makes the role fall to its substitute.
 */
function withKey(item: ModelItem | undefined): ModelItem | undefined {
  return item?.apiKey ? item : undefined;
}

/**
 * A limit that is missing or not a number gives undefined, so that the next one in the `??` chain
 * applies.
 */
function maxTokensOf(item: ModelItem | undefined): number | undefined {
  return typeof item?.maxTokens === 'number' ? item.maxTokens : undefined;
}
