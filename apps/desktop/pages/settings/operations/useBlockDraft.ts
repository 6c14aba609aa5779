import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { compareStructural } from 'mobx';
import { useEffect, useState } from 'react';
import type { SectionProps } from '../SectionProps.ts';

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

interface Form<Stored, Draft> {
  draft: Draft;
  /** The block as the draft began with it. */
  opened?: Stored;
  /** What the block held when that was last looked at, as text. */
  content: string;
  wasIncomplete?: boolean;
}

/**
 * What a user has typed over one block of the settings. It is made anew when it has been saved; `toDraft` is then given
 * the draft that was saved too, since what could not be stored of it stays in the form. It also follows the block's
 * content, but only until something is typed: a save applies just the difference, so others' changes survive it.
 * `name` is the block's own: under it the form waits while the user looks at another section.
 */
export function useBlockDraft<Stored, Draft>(
  { store: { settings, settingsSection }, drafts }: SectionProps,
  name: string,
  blockOf: (settings: BackendSettings) => Stored,
  toDraft: (stored?: Stored, saved?: Draft) => Draft,
  write: (draft: Draft, opened?: Stored) => Promise<unknown>,
  isIncomplete: (draft: Draft) => boolean = () => false,
): BlockDraft<Draft> {
  const stored = settings ? blockOf(settings) : undefined;
  const content = JSON.stringify([stored]);
  const open = (saved?: Draft) => ({ draft: toDraft(stored, saved), opened: stored });
  const [form, setForm] = useState(
    () => (drafts.blocks.get(name) as Form<Stored, Draft> | undefined) ?? { ...open(), content },
  );
  const { draft, opened, wasIncomplete = false } = form;
  const [saved, setSaved] = useState<Draft>();
  const [isSaving, setSaving] = useState(false);
  const [savedAt, setSavedAt] = useState<Date>();
  // While a write is under way the store shows it already, and takes it back when it fails.
  if (!isSaving && (saved !== undefined || form.content !== content)) {
    setSaved(undefined);
    // The user may have left the section while it was being saved.
    const isUntouched = saved
      ? draft === saved
      : [opened, stored].some((block) => compareStructural(draft, toDraft(block)));
    setForm({ ...form, ...(isUntouched && open(saved)), content });
  }
  const isUnsaved = !compareStructural(draft, toDraft(opened));
  useEffect(() => {
    drafts.blocks.set(name, form);
    if (isUnsaved) drafts.unsaved.set(name, settingsSection);
    else drafts.unsaved.delete(name);
  }, [drafts, name, form, isUnsaved, settingsSection]);
  return {
    draft,
    canSave: settings !== null && !isSaving,
    isSaving,
    savedAt,
    hasGaps: wasIncomplete && isIncomplete(draft),
    change: (changes) => setForm((typed) => ({ ...typed, draft: { ...typed.draft, ...changes } })),
    async save() {
      setSaving(true);
      await write(draft, opened).then(
        () => {
          setSavedAt(new Date());
          setSaved(draft);
          setForm((typed) => ({ ...typed, wasIncomplete: isIncomplete(draft) }));
        },
        () => {
          // The store has told the user.
        },
      );
      setSaving(false);
    },
  };
}
