/*
 * Shows one profile as a card with its name, its models by role, its review mode and its fallback
 * chain. There is no draft and no Save button: each control passes a small patch to `save`, which
 * merges it into the profile and sends the result to the store. The card then shows what the store
 * passes back through `profile`. Selecting the profile goes to the store directly, while deleting
 * it is left to the parent.
 */
import type { ModelItem, ModelProfile } from '@tovrel/shared/settings/settings.ts';
import { Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Card } from '../../shell/kit/Card.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { Select } from '../../shell/kit/Select.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import { FallbackChain } from './FallbackChain.tsx';

/**
 * The roles that may be left without a model, unlike `globalModelId`, whose list has no empty
 * choice.
 */
type OptionalRole = 'actionModelId' | 'thinkingModelId' | 'compactionModelId' | 'reviewModelId';

interface ProfileCardProps {
  store: AppStore;
  profile: ModelProfile;
  models: readonly ModelItem[];
  isActive: boolean;
  /** The last profile cannot be deleted. */
  isOnly: boolean;
  /**
   * Asks for the deletion only; the parent confirms it with the user first.
   */
  onDelete(): void;
}

/** One profile, edited in place: every change is stored when it is made. */
export const ProfileCard = observer(function ProfileCard(props: ProfileCardProps) {
  const { store, profile, models, isActive } = props;
  const { common, settings: t } = store.i18n.t;
  // Models without an API key are listed here as well, unlike in the fallback chain.
  const modelOptions = models.map(({ id, name }) => ({ value: id, label: name }));
  // The second argument is the profile as rendered, before the patch. Typing in the name field
  // comes through here at every change, so a three-letter name typed letter by letter makes three
  // calls.
  const save = (patch: Partial<ModelProfile>) => store.saveProfile({ ...profile, ...patch }, profile);

  // A select needs a string, so a missing role is shown as an empty one and turned back on the way
  // out: choosing "none" gives an empty string, which is saved as `undefined` and so overrides the
  // old id in the merge. `none` is taken out of the options because the rest is spread onto
  // `FormRow`.
  const optionalRole = (
    role: OptionalRole,
    label: string,
    { none = t.noModelInRole, ...row }: { none?: string; help?: string; description?: string } = {},
  ) => (
    <FormRow label={label} {...row}>
      <Select
        value={profile[role] ?? ''}
        options={[{ value: '', label: none }, ...modelOptions]}
        onChange={(id) => save({ [role]: id || undefined })}
      />
    </FormRow>
  );

  // `data-active` is `undefined` and not `false` for an inactive card, because React would write
  // the attribute out as "false" and a selector on its presence would still match. A missing
  // review mode is shown as "strict" without being stored.
  return (
    <Card className="profile-card" role="group" aria-label={profile.name} data-active={isActive || undefined}>
      <div className="profile-card__header">
        <input
          type="radio"
          className="kit-radio"
          title={t.useProfile}
          aria-label={t.useProfile}
          checked={isActive}
          onChange={() => store.setActiveProfile(profile.id)}
        />
        <Input
          aria-label={t.profileName}
          placeholder={t.profileName}
          value={profile.name}
          onChange={(event) => save({ name: event.target.value })}
        />
        <IconButton icon={Trash2} label={common.delete} disabled={props.isOnly} onClick={props.onDelete} />
      </div>
      <FormRow label={t.globalModel}>
        <Select
          value={profile.globalModelId}
          options={modelOptions}
          onChange={(globalModelId) => save({ globalModelId })}
        />
      </FormRow>
      {optionalRole('actionModelId', t.actionModel)}
      {optionalRole('thinkingModelId', t.thinkingModel)}
      {optionalRole('compactionModelId', t.compactionModel, { help: t.tooltips.compactionModel })}
      {optionalRole('reviewModelId', t.reviewModel, {
        none: t.noReviewModel,
        help: t.tooltips.reviewModel,
        description: t.limits.review,
      })}
      <FormRow label={t.reviewMode} help={t.tooltips.reviewMode}>
        <Select
          value={profile.reviewMode ?? 'strict'}
          options={optionsOf(t.reviewModes)}
          onChange={(reviewMode) => save({ reviewMode })}
        />
      </FormRow>
      <FallbackChain
        profile={profile}
        models={models}
        t={t}
        onChange={(fallbackModels) => save({ fallbackModels })}
      />
    </Card>
  );
});
