import { useState } from 'react';

export interface BlockDraft<Draft> {
  draft: Draft;
  change(changes: Partial<Draft>): void;
  isSaving: boolean;
  savedAt: Date | undefined;
  /** Never fails: the store has told the user, and the draft stays as it was typed. */
  save(): Promise<void>;
}

/** What a user has typed over one block of the settings. It is made anew only when that block's content changes, or is saved. */
export function useBlockDraft<Stored, Draft>(
  stored: Stored,
  toDraft: (stored: Stored) => Draft,
  write: (draft: Draft) => Promise<void>,
): BlockDraft<Draft> {
  const content = JSON.stringify([stored]);
  const [basis, setBasis] = useState<string | null>(content);
  const [draft, setDraft] = useState(() => toDraft(stored));
  const [isSaving, setSaving] = useState(false);
  const [savedAt, setSavedAt] = useState<Date>();
  const [hasNewerEdits, setNewerEdits] = useState(false);
  // While a write is under way the store shows it already, and takes it back when it fails.
  if (!isSaving && basis !== content) {
    setBasis(content);
    if (!hasNewerEdits) setDraft(toDraft(stored));
  }
  if (!isSaving && hasNewerEdits) setNewerEdits(false);
  return {
    draft,
    isSaving,
    savedAt,
    change(changes) {
      setDraft((before) => ({ ...before, ...changes }));
      setNewerEdits(isSaving);
    },
    async save() {
      setSaving(true);
      const isStored = await write(draft).then(
        () => true,
        () => false,
      );
      if (isStored) {
        setSavedAt(new Date());
        setBasis(null);
      }
      setSaving(false);
    },
  };
}
