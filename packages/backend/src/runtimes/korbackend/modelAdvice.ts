import { logger } from '@tovrel/shared/util/logger.ts';
import type { NodeSettingsService } from '../../adapters/node/NodeSettingsService.ts';
import { bootstrapPatchFromEnv } from '../../services/settings/bootstrapPatchFromEnv.ts';

const log = logger('korbackend');

const MODEL_VARIABLES = [
  ['KORBACKEND_MODEL', 'model'],
  ['KORBACKEND_API_KEY', 'apiKey'],
  ['KORBACKEND_BASE_URL', 'baseUrl'],
] as const;

/**
 * A first start without a key has stored the model without one; the next start may bring it. The environment's key
 * never goes to another address than the environment's.
 */
export function supplyModelKey(settings: NodeSettingsService): void {
  const { named, stored } = firstModel(settings);
  if (!named?.apiKey || !stored || stored.apiKey) return;
  const { apiKey, baseUrl } = named;
  if (stored.baseUrl && stored.baseUrl !== baseUrl) return;
  const { items } = settings.getSettings().models;
  settings.setSettings({
    models: { items: items.map((item) => (item === stored ? { ...item, apiKey, baseUrl } : item)) },
  });
}

/** The model that the environment names, and what an earlier start has made of it. */
function firstModel(settings: NodeSettingsService) {
  const [named] = bootstrapPatchFromEnv().models?.items ?? [];
  return { named, stored: settings.getSettings().models.items.find(({ id }) => id === named?.id) };
}

/** Tells the operator what to set when the agent will not be able to answer. */
export function adviseOnModel(settings: NodeSettingsService): void {
  const { items, profiles, activeProfileId } = settings.getSettings().models;
  const globalModelId = profiles.find(({ id }) => id === activeProfileId)?.globalModelId;
  const model = items.find(({ id }) => id === globalModelId);
  const { named, stored } = firstModel(settings);
  const ignored = MODEL_VARIABLES.filter(
    ([, field]) => stored && named?.[field] && named[field] !== stored[field],
  ).map(([variable]) => variable);
  if (!model) {
    log.info(
      'The agent has no model yet. Set KORBACKEND_MODEL, KORBACKEND_API_KEY and ' +
        'KORBACKEND_BASE_URL, then start again.',
    );
  } else if (ignored.length > 0) {
    log.info(
      `Ignored: ${ignored.join(', ')}. The stored model "${stored?.name}" has other values; ` +
        `change them in ${settings.getSettingsPath()}.`,
    );
  } else if (!model.apiKey) {
    log.info(`The model "${model.name}" has no key. Set KORBACKEND_API_KEY, then start again.`);
  }
}
