import { makeAutoObservable, runInAction } from 'mobx';
import { withoutPastedBlanks } from '../shell/kit/withoutPastedBlanks.ts';
import { toastStore } from '../shell/state/toastStore.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { STORE_OPTIONS } from '../stores/storeOptions.ts';
import type { ConnectionManagerSectionDefinition, SavedEntry } from './SectionDefinition.ts';
import { getConnectionManagerSectionDefinition } from './sectionTable.ts';

const PASTED_TEXTS = ['host', 'targetAddress', 'username', 'privateKeyPath', 'path'];

/** What the connection manager shows and edits. It lives as long as its window, so closing the view loses nothing. */
export class ManagerState {
  section = 'ssh';
  draft: SavedEntry | null = null;
  /** Counts the drafts that were opened, so that nothing typed into one is shown in the next. */
  draftNumber = 0;
  deleteConfirm: { section: string; id: string } | null = null;
  isDeleting = false;
  private beingSaved: SavedEntry | null = null;
  /** The draft before anything was typed into it. */
  #opened: SavedEntry | undefined;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  get definition(): ConnectionManagerSectionDefinition {
    return getConnectionManagerSectionDefinition(this.section);
  }

  /** Typing leaves it as it is, so the list is not drawn again. */
  get editingId(): string | null {
    return this.draft?.id ?? null;
  }

  /** What is typed while a draft is being written makes it another one, which can be saved in its turn. */
  get isSaving(): boolean {
    return this.draft !== null && this.draft === this.beingSaved;
  }

  get deleteWarning(): string | undefined {
    if (!this.deleteConfirm) return undefined;
    const { section, id } = this.deleteConfirm;
    return getConnectionManagerSectionDefinition(section).deleteWarning?.(this.#store, id);
  }

  selectSection(section: string): void {
    if (section === this.section) return;
    this.section = section;
    this.draft = null;
  }

  startNewEntry(): void {
    this.startEdit(this.definition.createDraft());
  }

  startEdit(entry: SavedEntry): void {
    this.#opened = entry;
    this.draft = { ...entry };
    this.draftNumber++;
  }

  /** A field given as undefined stays in the draft without a value, which is how a save learns to remove it. */
  change(patch: object): void {
    this.draft &&= { ...this.draft, ...patch };
  }

  async saveDraft(): Promise<void> {
    const { draft, draftNumber, definition } = this;
    if (!draft || this.isSaving) return;
    this.beingSaved = draft;
    const wasSaved = await succeeds(
      definition.saveDraft(this.#store, withoutPastedBlanks(draft, PASTED_TEXTS), this.#opened),
    );
    runInAction(() => {
      this.beingSaved = null;
    });
    if (!wasSaved) return;
    const { saved, savedMessage } = this.#store.i18n.t.connections;
    toastStore.push({ kind: 'success', title: saved, message: savedMessage(definition.id) });
    // What was typed or opened while the write was under way is not saved yet, and stays.
    if (this.draftNumber === draftNumber) this.#opened = draft;
    runInAction(() => {
      if (this.draft === draft) this.draft = null;
    });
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
    this.isDeleting = true;
    const wasDeleted = await succeeds(
      getConnectionManagerSectionDefinition(section).deleteEntry(this.#store, id),
    );
    runInAction(() => {
      this.isDeleting = false;
      if (!wasDeleted) return;
      const { deleted, deletedMessage } = this.#store.i18n.t.connections;
      toastStore.push({ kind: 'danger', title: deleted, message: deletedMessage(section) });
      this.deleteConfirm = null;
      this.draft = null;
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
