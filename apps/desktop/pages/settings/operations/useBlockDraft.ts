import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { compareStructural } from 'mobx';
import { useState } from 'react';
import type { AppStore } from '../../stores/AppStore.ts';

export interface BlockDraft<Draft> {
  draft: Draft;
  change(changes: Partial<Draft>): void;
  /** Not before the window has its settings: the form is empty then, whatever is stored. */
  canSave: boolean;
  isSaving: boolean;
  savedAt: Date | undefined;
  /** The last save left something out for want of a field, and that field is still missing. */
  hasGaps: boolean;
  /** Never fails: the store has told the user, and the draft stays as it was typed. */
  save(): Promise<void>;
}

/**
 * What a user has typed over one block of the settings. It is made anew when it has been saved; `toDraft` is then given
 * the draft that was saved too, since what could not be stored of it stays in the form. It also follows the block's
 * content, but only until something is typed: a save applies just the difference, so others' changes survive it.
 */
export function useBlockDraft<Stored, Draft>(
  { settings }: AppStore,
  blockOf: (settings: BackendSettings) => Stored,
  toDraft: (stored?: Stored, saved?: Draft) => Draft,
  write: (draft: Draft, opened?: Stored) => Promise<unknown>,
  isIncomplete: (draft: Draft) => boolean = () => false,
): BlockDraft<Draft> {
  const stored = settings ? blockOf(settings) : undefined;
  const content = JSON.stringify([stored]);
  const open = (saved?: Draft) => ({ draft: toDraft(stored, saved), opened: stored });
  const [basis, setBasis] = useState(content);
  const [{ draft, opened }, setForm] = useState(() => open());
  const [saved, setSaved] = useState<Draft>();
  const [wasIncomplete, setWasIncomplete] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const [savedAt, setSavedAt] = useState<Date>();
  // While a write is under way the store shows it already, and takes it back when it fails.
  if (!isSaving && (saved !== undefined || basis !== content)) {
    setBasis(content);
    setSaved(undefined);
    const isUntouched = saved ? draft === saved : compareStructural(draft, toDraft(opened));
    if (isUntouched) setForm(open(saved));
  }
  return {
    draft,
    canSave: settings !== null && !isSaving,
    isSaving,
    savedAt,
    hasGaps: wasIncomplete && isIncomplete(draft),
    change: (changes) => setForm((form) => ({ ...form, draft: { ...form.draft, ...changes } })),
    async save() {
      setSaving(true);
      await write(draft, opened).then(
        () => {
          setSavedAt(new Date());
          setSaved(draft);
          setWasIncomplete(isIncomplete(draft));
        },
        () => {
          // The store has told the user.
        },
      );
      setSaving(false);
    },
  };
}
