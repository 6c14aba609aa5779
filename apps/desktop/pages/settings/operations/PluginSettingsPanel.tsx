/*
 * Shows a settings form for each entry of `PLUGIN_PANELS`, built from the fields that the entry
 * lists. Each form has its own draft, failure text and "Saved" mark, while the parent holds one
 * shared flag that disables all Save buttons during a save. Saving stores the block first and
 * then, if a key was typed, hands the key over in a separate call. The mark appears after both
 * have succeeded.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { Switch } from '../../shell/kit/Switch.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { limitOfPlugin } from './limitOfPlugin.ts';
import {
  fromPluginValues,
  PLUGIN_PANELS,
  type PluginPanelDefinition,
  toPluginValues,
} from './pluginPanels.ts';
import { useBlockDraft } from './useBlockDraft.ts';
import './operations.css';

const SAVED_MARK_MS = 2000;

export function PluginSettingsPanel(section: SectionProps) {
  // Kept here and not in the forms, so that a save in one of them blocks the buttons of the others
  // too.
  const [isSaving, setSaving] = useState(false);
  return PLUGIN_PANELS.map((panel) => (
    <PluginBlockPanel key={panel.block} {...section} panel={panel} isSaving={isSaving} onSaving={setSaving} />
  ));
}

interface PluginBlockPanelProps extends SectionProps {
  panel: PluginPanelDefinition;
  /** Whether any block is being saved. */
  isSaving: boolean;
  onSaving(isSaving: boolean): void;
}

const PluginBlockPanel = observer(function PluginBlockPanel({
  store,
  drafts,
  panel,
  isSaving,
  onSaving,
}: PluginBlockPanelProps) {
  const [failure, setFailure] = useState<string>();
  const [isMarked, setMarked] = useState(false);
  // `isSaving` from the hook is renamed because the prop of that name covers all forms; this one
  // decides where "Saving…" appears.
  const {
    draft,
    change,
    canSave,
    save,
    isSaving: isThisSaving,
  } = useBlockDraft(
    { store, drafts },
    panel.block,
    (settings) => settings[panel.block],
    (stored) => toPluginValues(panel, stored),
    async (values, opened) => {
      // The key is split off here so that it does not reach `savePluginSettings` with the rest of
      // the block.
      const { apiKey, ...block } = fromPluginValues(panel, values);
      setFailure(undefined);
      onSaving(true);
      try {
        // If this fails, the key is not sent and the mark is not set. The `finally` still releases
        // the other forms.
        await store.savePluginSettings(panel.block, block, opened);
        // The rest of the block is stored, whatever the tool makes of the key.
        if (apiKey) await store.addZavioApiKey(String(apiKey)).catch(showAndRethrow);
        setMarked(true);
      } finally {
        onSaving(false);
      }
    },
  );
  // Throwing again is what keeps the save a failure: if the error were swallowed, the code would
  // go on to show "Saved" next to the failure text, and the hook would take the save for a
  // success.
  function showAndRethrow(error: unknown): never {
    setFailure(messageOf(error));
    throw error;
  }
  // Takes the mark away after 2000 ms. The cleanup stops the timer if the form is closed before
  // that.
  useEffect(() => {
    if (!isMarked) return;
    const timer = setTimeout(() => setMarked(false), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [isMarked]);

  // A field with a `type` gets "new-password", which asks the browser not to fill in a stored
  // password. The status element is rendered even when empty, because screen readers announce
  // changes within a live region that is already there.
  return (
    <Section className="block-form" title={panel.title} description={panel.description}>
      <Card>
        {panel.fields.map(({ key, label, type, placeholder, hint }) => (
          <FormRow
            key={key}
            label={label}
            help={hint}
            description={key === 'enabled' && limitOfPlugin(store, panel.block)}
          >
            {type === 'boolean' ? (
              <Switch checked={draft[key] === true} onChange={(checked) => change({ [key]: checked })} />
            ) : (
              <Input
                className="block-form__wide"
                type={type}
                autoComplete={type ? 'new-password' : 'off'}
                placeholder={placeholder}
                value={String(draft[key])}
                onChange={({ target }) => change({ [key]: target.value })}
              />
            )}
          </FormRow>
        ))}
      </Card>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <div className="draft-line">
        <Button disabled={isSaving || !canSave} onClick={save}>
          Save {panel.title}
        </Button>
        {/* Handing a key to its tool takes up to 20 seconds. */}
        {isThisSaving && <span className="block-form__note">Saving…</span>}
        <span role="status" className="block-form__saved">
          {isMarked && !isThisSaving && 'Saved ✓'}
        </span>
      </div>
    </Section>
  );
});
