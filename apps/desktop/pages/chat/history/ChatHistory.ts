/*
 * Holds the observable state behind the list of stored chats: entries, search, selection, the
 * title being edited and the deletion to confirm. Renames and deletions show in the list at once
 * and then go to the store; a failed rename, and a deletion whatever its outcome, is followed by a
 * new load that shows what the store holds. A version number shared by loads and changes decides
 * whether an answer may still replace the entries.
 */
import type { ChatHistoryEntry } from '@tovrel/shared/chat/chatSessions.ts';
import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { makeAutoObservable, observableRef, runInAction } from 'mobx';
import type { ChatStore } from '../../stores/chat/ChatStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { succeeds } from '../chatLog.ts';

type StoredChats = Pick<ChatStore, 'getAllChatHistory' | 'renameChatSession' | 'deleteChatSessions'>;

const DELETE_FAILURES = { single: 'Failed to delete session:', bulk: 'Failed to perform bulk delete:' };

/** The list of stored chats for as long as its overlay is open. */
export class ChatHistory {
  /** With their titles as they are shown. */
  entries: readonly ChatHistoryEntry[] = [];
  isLoading = true;
  searchText = '';
  isSelecting = false;
  selectedIds: ReadonlySet<string> = new Set();
  editingId: string | null = null;
  /** What waits for the user's confirmation. */
  deletion: { kind: keyof typeof DELETE_FAILURES; ids: readonly string[] } | null = null;
  isDeleting = false;
  /**
   * Where a range with Shift begins.
   */
  #lastClickedId: string | undefined;
  /** Rises with each load and each change of the list: an older answer would bring back what has gone since. */
  #version = 0;
  readonly #chats: StoredChats;

  constructor(chats: StoredChats) {
    this.#chats = chats;
    // These are replaced whole and compared by reference: a change in place, such as adding to the
    // set, would not be noticed. The panel passes methods on detached, so they must be bound to
    // this instance.
    const references = { entries: observableRef, selectedIds: observableRef, deletion: observableRef };
    makeAutoObservable(this, references, STORE_OPTIONS);
  }

  get searchTerm(): string {
    return this.searchText.trim().toLowerCase();
  }

  get visibleEntries(): readonly ChatHistoryEntry[] {
    return this.entries.filter(({ title }) => title.toLowerCase().includes(this.searchTerm));
  }

  get areAllVisibleSelected(): boolean {
    // `every` is true of an empty list, so the length is asked first.
    return this.visibleEntries.length > 0 && this.visibleEntries.every(({ id }) => this.selectedIds.has(id));
  }

  async loadHistory(): Promise<void> {
    const version = ++this.#version;
    const entries = await this.#chats.getAllChatHistory();
    runInAction(() => {
      this.isLoading = false;
      // An outdated answer still ends the loading, but its entries are dropped.
      if (version !== this.#version) return;
      this.entries = entries.map((entry) => ({ ...entry, title: normalizeSessionTitleText(entry.title) }));
    });
  }

  setSearchText(text: string): void {
    const term = this.searchTerm;
    this.searchText = text;
    if (this.searchTerm !== term) this.#clearSelection();
  }

  toggleSelecting(): void {
    this.isSelecting = !this.isSelecting;
    this.#clearSelection();
  }

  /**
   * With b clicked last among a, b, c, d, Shift on d adds b, c and d to what is selected. Without
   * a visible starting point, Shift falls through to the other cases.
   */
  select(id: string, keys: { shiftKey: boolean; ctrlKey: boolean; metaKey: boolean }): void {
    const ids = this.visibleEntries.map((entry) => entry.id);
    const [from, to] = [ids.indexOf(this.#lastClickedId ?? ''), ids.indexOf(id)];
    if (keys.shiftKey && from !== -1) {
      this.selectedIds = this.selectedIds.union(
        new Set(ids.slice(Math.min(from, to), Math.max(from, to) + 1)),
      );
    } else if (keys.ctrlKey || keys.metaKey)
      this.selectedIds = this.selectedIds.symmetricDifference(new Set([id]));
    else this.selectedIds = new Set([id]);
    this.#lastClickedId = id;
  }

  toggleSelectAll(): void {
    const visible = new Set(this.visibleEntries.map(({ id }) => id));
    // Touches the visible entries alone; a selected one that is not visible stays selected.
    this.selectedIds = this.selectedIds[this.areAllVisibleSelected ? 'difference' : 'union'](visible);
  }

  setEditing(id: string | null): void {
    this.editingId = id;
  }

  async handleConfirmRename(id: string, text: string): Promise<void> {
    const title = text.trim();
    if (title) {
      // Raises the version too, so a load already under way cannot put the old title back.
      this.#change(this.entries.map((entry) => (entry.id === id ? { ...entry, title } : entry)));
      const isRenamed = await succeeds('Failed to rename session:', () =>
        this.#chats.renameChatSession(id, title),
      );
      if (!isRenamed) await this.loadHistory();
    }
    // The user may have begun to edit another entry while the store was answering.
    if (this.editingId === id) this.setEditing(null);
  }

  setDeletion(deletion: ChatHistory['deletion']): void {
    this.deletion = deletion;
    this.isDeleting = false;
  }

  async confirmDeletion(): Promise<void> {
    if (!this.deletion || this.isDeleting) return;
    // Taken before the first wait, since cancelling sets `deletion` to null meanwhile.
    const { kind, ids } = this.deletion;
    const doomed = new Set(ids);
    this.isDeleting = true;
    this.#change(this.entries.filter(({ id }) => !doomed.has(id)));
    this.selectedIds = this.selectedIds.difference(doomed);
    if (this.editingId && doomed.has(this.editingId)) this.editingId = null;
    await succeeds(DELETE_FAILURES[kind], () => this.#chats.deleteChatSessions(ids));
    await this.loadHistory();
    this.setDeletion(null);
  }

  #change(entries: readonly ChatHistoryEntry[]): void {
    this.#version++;
    this.entries = entries;
  }

  #clearSelection(): void {
    this.selectedIds = new Set();
    // Otherwise the next range could start at an entry that is no longer selected.
    this.#lastClickedId = undefined;
  }
}
