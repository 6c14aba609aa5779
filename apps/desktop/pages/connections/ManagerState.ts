import { makeAutoObservable, runInAction } from 'mobx';
import { withoutPastedBlanks } from '../shell/kit/withoutPastedBlanks.ts';
import { toastStore } from '../shell/state/toastStore.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { STORE_OPTIONS } from '../stores/storeOptions.ts';
import { openEntry } from './openEntry.ts';
import type { ConnectionManagerSectionDefinition, SavedEntry } from './SectionDefinition.ts';
import {
  CONNECTION_MANAGER_SECTIONS,
  connectionNavLabel,
  getConnectionManagerSectionDefinition,
} from './sectionTable.ts';

const PASTED_TEXTS = ['host', 'targetAddress', 'username', 'privateKeyPath', 'path'];

/** An entry that is being edited. */
interface OpenEntry {
  /** The entry before anything was typed. */
  opened: SavedEntry;
  draft: SavedEntry;
  /** Counts the drafts that were opened, so that nothing typed into one is shown in the next. */
  number: number;
}

/** What the connection manager shows and edits. It lives as long as its window, so closing the view loses nothing. */
export class ManagerState {
  section = 'ssh';
  deleteConfirm: { section: string; id: string } | null = null;
  isDeleting = false;
  /** Whether a save waits for the user's word, since it would undo what somebody else has saved. */
  asksToReplace = false;
  /** What the user wants to edit in place of a draft that is changed, and is asked about. */
  next: SavedEntry | null = null;
  /** One a section: whoever needs a group for a playbook makes it in the middle of writing the steps. */
  private open: Readonly<Record<string, OpenEntry | undefined>> = {};
  private beingSaved: SavedEntry | null = null;
  #count = 0;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
    store.closing.forms.add(() => this.changedNames);
  }

  get definition(): ConnectionManagerSectionDefinition {
    return getConnectionManagerSectionDefinition(this.section);
  }

  get draft(): SavedEntry | null {
    return this.open[this.section]?.draft ?? null;
  }

  get draftNumber(): number {
    return this.open[this.section]?.number ?? 0;
  }

  /** Typing leaves it as it is, so the list is not drawn again. */
  get editingId(): string | null {
    return this.draft?.id ?? null;
  }

  /** What is typed while a draft is being written makes it another one, which can be saved in its turn. */
  get isSaving(): boolean {
    return this.draft !== null && this.draft === this.beingSaved;
  }

  private get changedNames(): string[] {
    const { t } = this.#store.i18n;
    return CONNECTION_MANAGER_SECTIONS.filter(({ id }) => this.isChanged(id)).map((definition) =>
      [connectionNavLabel(definition, t), this.open[definition.id]?.draft.name].filter(Boolean).join(': '),
    );
  }

  private isChanged(section: string): boolean {
    const { draft, opened } = this.open[section] ?? {};
    return draft !== this.beingSaved && JSON.stringify(draft) !== JSON.stringify(opened);
  }

  /** Whether a field that was edited here has been changed by somebody else, too, since the entry was opened. */
  private get isContested(): boolean {
    const { draft, opened } = this.open[this.section] ?? {};
    const stored = this.definition.getEntries(this.#store).find(({ id }) => id === draft?.id);
    if (!stored) return false;
    const versions = [draft, opened, stored].map((entry) => new Map(Object.entries({ ...entry })));
    return Object.keys({ ...draft }).some(
      (field) => new Set(versions.map((entry) => JSON.stringify(entry.get(field)))).size === 3,
    );
  }

  /** What the question of a deletion is about. */
  get doomedName(): string | undefined {
    if (!this.deleteConfirm) return undefined;
    const { section, id } = this.deleteConfirm;
    return getConnectionManagerSectionDefinition(section)
      .getEntries(this.#store)
      .find((entry) => entry.id === id)?.name;
  }

  get deleteWarning(): string | undefined {
    if (!this.deleteConfirm) return undefined;
    const { section, id } = this.deleteConfirm;
    return getConnectionManagerSectionDefinition(section).deleteWarning?.(this.#store, id);
  }

  selectSection(section: string): void {
    if (section === this.section) return;
    if (!this.isChanged(this.section)) this.replace(this.section, undefined);
    this.section = section;
  }

  startNewEntry(): void {
    this.startEdit(this.definition.createDraft());
  }

  startEdit(entry: SavedEntry): void {
    if (this.isChanged(this.section)) this.next = entry;
    else this.edit(entry);
  }

  /** Gives the changes up for what the user wanted to edit. */
  discardDraft(): void {
    if (this.next) this.edit(this.next);
    this.next = null;
  }

  keepDraft(): void {
    this.next = null;
  }

  private edit(entry: SavedEntry): void {
    this.replace(this.section, { opened: entry, draft: { ...entry }, number: ++this.#count });
  }

  private replace(section: string, entry: OpenEntry | undefined): void {
    this.open = { ...this.open, [section]: entry };
  }

  /** A field given as undefined stays in the draft without a value, which is how a save learns to remove it. */
  change(patch: object): void {
    const current = this.open[this.section];
    if (current) this.replace(this.section, { ...current, draft: { ...current.draft, ...patch } });
  }

  /** What is wrong with a field that would be saved as something else than stands there. */
  private get refusal(): string | undefined {
    const { draft, definition, change } = this;
    if (!draft) return undefined;
    const form = { draft, change, t: this.#store.i18n.t, store: this.#store };
    const field = definition.fields(form).find((row) => row && row.control === 'text' && row.refused);
    return field && field.control === 'text' ? `${field.label}: ${field.problem}` : undefined;
  }

  async saveDraft(): Promise<void> {
    const { refusal } = this;
    if (refusal) {
      toastStore.push({ kind: 'danger', title: this.#store.i18n.t.connections.notSaved, message: refusal });
      return;
    }
    this.asksToReplace = !this.isSaving && this.isContested;
    if (!this.asksToReplace) await this.replaceStored();
  }

  keepStored(): void {
    this.asksToReplace = false;
  }

  /** Writes the draft, whatever somebody else has saved. */
  async replaceStored(): Promise<void> {
    this.asksToReplace = false;
    const { section, definition, isSaving } = this;
    const saved = this.open[section];
    if (!saved || isSaving) return;
    const { draft, opened, number } = saved;
    this.beingSaved = draft;
    const wasSaved = await succeeds(
      definition.saveDraft(this.#store, withoutPastedBlanks(draft, PASTED_TEXTS), opened),
    );
    runInAction(() => {
      this.beingSaved = null;
    });
    if (!wasSaved) return;
    const { t } = this.#store.i18n;
    toastStore.push({
      kind: 'success',
      title: t.connections.saved,
      message: `${connectionNavLabel(definition, t)}: ${draft.name}`,
      ...(definition.open && {
        actionLabel: t.connections.open,
        onAction: () => openEntry(this.#store, definition, draft.id),
      }),
    });
    // What was typed or opened while the write was under way is not saved yet, and stays.
    const current = this.open[section];
    if (current?.number !== number) return;
    this.replace(section, current.draft === draft ? undefined : { ...current, opened: draft });
  }

  deleteCurrent(): void {
    if (this.editingId !== null) this.deleteConfirm = { section: this.section, id: this.editingId };
  }

  cancelDelete(): void {
    this.deleteConfirm = null;
  }

  async confirmDelete(): Promise<void> {
    if (!this.deleteConfirm) return;
    const { section, id } = this.deleteConfirm;
    const definition = getConnectionManagerSectionDefinition(section);
    const name = this.doomedName ?? '';
    this.isDeleting = true;
    const wasDeleted = await succeeds(definition.deleteEntry(this.#store, id));
    runInAction(() => {
      this.isDeleting = false;
      if (!wasDeleted) return;
      const { t } = this.#store.i18n;
      const message = `${connectionNavLabel(definition, t)}: ${name}`;
      toastStore.push({ kind: 'danger', title: t.connections.deleted, message });
      this.deleteConfirm = null;
      this.replace(section, undefined);
    });
  }
}

/** The store has told the user why a write failed; here it only matters whether it did. */
function succeeds(write: Promise<unknown>): Promise<boolean> {
  return write.then(
    () => true,
    () => false,
  );
}
