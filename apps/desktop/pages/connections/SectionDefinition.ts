import type { LucideIcon } from 'lucide-react';
import type { TranslationTable } from '../shell/i18n/translations.ts';
import type { AppStore } from '../stores/AppStore.ts';
import type { Field, Form } from './form/Field.ts';
import type { StepList } from './form/StepList.ts';

export interface SavedEntry {
  id: string;
  name: string;
}

export interface EntryColumn<Entry> {
  header: string;
  cell(entry: Entry): string | number | undefined;
  /** A track of the list's grid; one share of the room when absent. */
  width?: string;
  look?: 'mono' | 'figure';
}

/** All that sets one section apart. A `Draft` differs from its `Entry` in the numbers that are still being typed. */
export interface ConnectionManagerSectionDefinition<Entry = SavedEntry, Draft = Entry> {
  id: string;
  /** A key of the `connections` texts. */
  labelKey: string;
  icon: LucideIcon;
  getEntries(store: AppStore): readonly Entry[];
  createDraft(): Entry;
  /** `opened` is the entry as the editor began with it: only what differs from that is written. */
  saveDraft(store: AppStore, draft: Draft, opened?: Entry): Promise<unknown>;
  deleteEntry(store: AppStore, id: string): Promise<unknown>;
  /** What else the deletion would change, for its question. */
  deleteWarning?(store: AppStore, id: string): string | undefined;

  columns(t: TranslationTable, store: AppStore): EntryColumn<Entry>[];
  emptyText(t: TranslationTable): string;
  /** A sentence under the title. */
  note?(t: TranslationTable): string;
  importsPutty?: boolean;
  /** Opens a tab of the stored entry, and answers the tab's id. */
  open?(store: AppStore, id: string): string | null;
  /** The play button of a row. It works on the stored entry, whatever the editor holds. */
  play?: { label(t: TranslationTable): string; run(entry: Entry, chatId: string): void };

  /** The rows of the editor; `false` stands for one that this draft does not show. */
  fields(form: Form<Draft>): (Field | false)[];
  steps?(form: Form<Draft>): StepList;
}
