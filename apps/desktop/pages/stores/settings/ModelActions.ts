import { failedProbe } from '@tovrel/shared/settings/failedProbe.ts';
import type { ModelItem, ModelProfile, ModelSettings } from '@tovrel/shared/settings/settings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { removeById, withSavedEntry } from './entryLists.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** Saves and deletes models and profiles. `opened` is an entry as its form began with it. */
export class ModelActions {
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
  }

  /** Probes the endpoint first; a model that does not answer is saved too, with the failed record. */
  readonly saveModel = async (model: ModelItem, opened?: ModelItem): Promise<void> => {
    const before = opened ?? this.#copy.settings?.models.items.find(({ id }) => id === model.id);
    const given = model.structuredOutputMode;
    const structuredOutputMode = given === 'on' || given === 'off' ? given : 'auto';
    const entry: ModelItem = {
      ...model,
      structuredOutputMode,
      supportsStructuredOutput: structuredOutputMode === 'on',
      supportsObjectToolChoice: false,
    };
    const profile = await korvash.models
      .probe(entry)
      .catch((error: unknown) => failedProbe(Date.now(), messageOf(error)));
    const probed: ModelItem = {
      ...entry,
      supportsStructuredOutput:
        structuredOutputMode === 'auto' ? profile.supportsStructuredOutput : entry.supportsStructuredOutput,
      supportsObjectToolChoice: profile.supportsObjectToolChoice,
      profile,
    };
    await this.#edit(({ items }) => ({ items: withSavedEntry(items, probed, before) }));
  };

  /** Profiles that name the model keep naming it. */
  readonly deleteModel = (id: string): Promise<unknown> =>
    this.#edit(({ items }) => ({ items: removeById(items, id) }));

  /** While no profile is active the first one is, here as on the host. */
  readonly saveProfile = (profile: ModelProfile, opened?: ModelProfile): Promise<unknown> => {
    const before = opened ?? this.#copy.settings?.models.profiles.find(({ id }) => id === profile.id);
    return this.#edit((models) => {
      const profiles = withSavedEntry(models.profiles, profile, before);
      return { profiles, ...(!models.activeProfileId && { activeProfileId: profiles[0]!.id }) };
    });
  };

  /** Where the profile was the active one or the one for command drafts, the first remaining profile takes over. */
  readonly deleteProfile = async (id: string): Promise<void> => {
    const heirOf = ({ profiles }: ModelSettings) => removeById(profiles, id)[0]?.id ?? '';
    const { models: before } = await this.#edit((models) => ({
      profiles: removeById(models.profiles, id),
      ...(models.activeProfileId === id && { activeProfileId: heirOf(models) }),
    }));
    const { commandDraft } = await korvash.uiSettings.get();
    if (commandDraft.profileId.trim() !== id) return;
    await this.#copy.writeUi({ commandDraft: { profileId: heirOf(before) } });
  };

  readonly setActiveProfile = (activeProfileId: string): Promise<void> =>
    this.#copy.writeBackend({ models: { activeProfileId } });

  #edit(change: (models: ModelSettings) => Partial<ModelSettings>) {
    return this.#copy.editBackend(({ models }) => ({ models: change(models) }));
  }
}
