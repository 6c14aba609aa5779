import { logger } from '@tovrel/shared/logger.ts';
import { bootstrapPatchFromEnv } from '../../services/settings/bootstrapPatchFromEnv.ts';
import type { Services } from '../buildServices.ts';

const log = logger('korbackend');

/** A first start without a key has stored the model without one; the next start may bring it. */
export function supplyModelKey(settings: Services['settingsService']): void {
  const [named] = bootstrapPatchFromEnv().models?.items ?? [];
  const { items } = settings.getSettings().models;
  const isKeyless = items.some(({ id, apiKey }) => id === named?.id && !apiKey);
  if (!named?.apiKey || !isKeyless) return;
  const { id: namedId, apiKey } = named;
  settings.setSettings({
    models: { items: items.map((item) => (item.id === namedId ? { ...item, apiKey } : item)) },
  });
}

/** Tells the operator what to set when the agent will not be able to answer. */
export function adviseOnModel(settings: Services['settingsService']): void {
  const { items, profiles, activeProfileId } = settings.getSettings().models;
  const globalModelId = profiles.find(({ id }) => id === activeProfileId)?.globalModelId;
  const model = items.find(({ id }) => id === globalModelId);
  if (!model) {
    log.info(
      'The agent has no model yet. Set KORBACKEND_MODEL, KORBACKEND_API_KEY and ' +
        'KORBACKEND_BASE_URL, then start again.',
    );
  } else if (!model.apiKey) {
    log.info(`The model "${model.name}" has no key. Set KORBACKEND_API_KEY, then start again.`);
  }
}
