/*
 * Shows the dialog that adds a model entry or edits an existing one. The entry is looked up once
 * on opening, and the fields then work on a local draft, so the store sees nothing until the user
 * saves. Button and Enter key both go through `submit`, which checks the draft and starts `save`.
 * That hands the store the draft together with the entry as it was opened, and closes the dialog
 * if the store succeeds.
 */
import type { ModelItem } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_MAX_TOKENS, DEFAULT_OPENAI_BASE_URL } from '@tovrel/shared/settings/settingsDefaults.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { Box, Braces, Globe, Hash, KeyRound, Tag } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { CaptionedInput } from '../../shell/kit/CaptionedInput.tsx';
import { Dialog } from '../../shell/kit/Dialog.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { NumericInput } from '../../shell/kit/NumericInput.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { SegmentedControl } from '../../shell/kit/SegmentedControl.tsx';
import { withoutPastedBlanks } from '../../shell/kit/withoutPastedBlanks.ts';
import type { AppStore } from '../../stores/AppStore.ts';

const log = logger('Settings');

/**
 * Passed to `useState` as a function, so it runs for the first render alone and the id, taken from
 * the clock in milliseconds, stays the same while the dialog is open.
 */
function newModel(): ModelItem {
  return {
    id: `model-${Date.now()}`,
    name: '',
    model: '',
    apiKey: '',
    baseUrl: DEFAULT_OPENAI_BASE_URL,
    maxTokens: DEFAULT_MAX_TOKENS,
    structuredOutputMode: 'auto',
    supportsStructuredOutput: false,
    supportsObjectToolChoice: false,
  };
}

interface ModelEditorProps {
  store: AppStore;
  /** None for a new entry. */
  modelId?: string;
  onClose(): void;
}

/** Edits a copy of the whole entry, so that fields without a control here are written back as they were. */
export const ModelEditor = observer(function ModelEditor({ store, modelId, onClose }: ModelEditorProps) {
  const { common, settings: t } = store.i18n.t;
  // Keeps the entry as it was on opening, even if the store's copy changes meanwhile. Without a
  // `modelId`, or with one that is not found, it is undefined, and the dialog adds a new entry.
  const [opened] = useState(() => store.settings?.models.items.find(({ id }) => id === modelId));
  const [draft, setDraft] = useState(opened ?? newModel);
  const [isSaving, setSaving] = useState(false);

  // Builds on the draft of the current render, so two calls from one event would lose the first
  // patch. Put fields that change together into one patch.
  const change = (patch: Partial<ModelItem>) => setDraft({ ...draft, ...patch });
  // Name and model are required; the base URL and the key may stay empty.
  const canSave = draft.name !== '' && draft.model !== '';
  // `onClose` comes after the awaited store call, so a failed save leaves the dialog open with the
  // draft intact. The `finally` then unlocks the fields for another try, and the error passes on
  // to the caller.
  const save = async () => {
    setSaving(true);
    try {
      await store.saveModel(withoutPastedBlanks(draft, ['model', 'baseUrl', 'apiKey']), opened);
      onClose();
    } finally {
      setSaving(false);
    }
  };

  // Enter in a field does not pass through the Save button, so its disabled state is no protection
  // there and the conditions are checked again.
  const submit = () => {
    if (canSave && !isSaving) log.inBackground('Saving the model', save());
  };

  // `as const` keeps each `field` a literal key of the model; as a plain string it could not index
  // `draft` in a typed way.
  const textFields = [
    { field: 'name', icon: Tag, label: common.name },
    { field: 'model', icon: Box, label: t.providerModel },
    { field: 'baseUrl', icon: Globe, label: `${t.baseUrl} (${common.edit})` },
    { field: 'apiKey', icon: KeyRound, label: `${t.apiKey} (${common.edit})` },
  ] as const;

  // While a save runs, Escape, Cancel and the close button are all switched off, so the dialog
  // stays to receive the result. The Save label is then hidden from sight but remains as the
  // button's name for screen readers.
  return (
    <Dialog
      className="model-editor"
      title={opened ? t.editModel : t.addModel}
      onClose={onClose}
      onEscape={isSaving ? undefined : onClose}
      closeLabel={common.close}
      closeDisabled={isSaving}
      footer={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            {common.cancel}
          </Button>
          <Button
            variant="primary"
            className="settings-submit"
            loading={isSaving}
            disabled={!canSave}
            onClick={submit}
          >
            <span className={isSaving ? 'visually-hidden' : undefined}>{common.save}</span>
          </Button>
        </>
      }
    >
      {textFields.map(({ field, icon, label }) => (
        <FormRow key={field} icon={icon} label={label}>
          <CaptionedInput
            label={label}
            type={field === 'apiKey' ? 'password' : 'text'}
            value={draft[field]}
            disabled={isSaving}
            onChange={(event) => change({ [field]: event.target.value })}
            onKeyDown={(event) => event.key === 'Enter' && submit()}
          />
        </FormRow>
      ))}
      <FormRow icon={Hash} label={t.maxTokensPlaceholder}>
        <span className="model-editor__label" aria-hidden>
          {t.maxTokensPlaceholder}
        </span>
        <NumericInput
          min={0}
          placeholder={t.maxTokensPlaceholder}
          value={draft.maxTokens}
          disabled={isSaving}
          onChange={(maxTokens) => change({ maxTokens })}
          onEnter={submit}
        />
      </FormRow>
      <FormRow icon={Braces} label={t.supportStructuredOutput}>
        <span className="model-editor__label" aria-hidden>
          {t.supportStructuredOutput}
        </span>
        <SegmentedControl
          size="md"
          options={optionsOf(t.structuredOutputModes)}
          value={draft.structuredOutputMode}
          disabled={isSaving}
          onChange={(structuredOutputMode) => change({ structuredOutputMode })}
        />
      </FormRow>
    </Dialog>
  );
});
