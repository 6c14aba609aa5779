import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { ChatSessionSummary, StoredChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiMessage, UiSession, UiSessionSummary } from '@tovrel/shared/chat/chatView.ts';
import {
  openRequiredDatabase,
  openSqliteDatabase,
  type SqliteDatabase,
} from '../../util/disk/openSqliteDatabase.ts';
import { ChatSessionTables, type OpenChatSession, type StoredMessageText } from './ChatSessionTables.ts';
import { initializeHistoryDatabase } from './historySchema.ts';
import { type UiSessionEntry, UiSessionTables } from './UiSessionTables.ts';

/** A megabyte, for which a few milliseconds will do. */
const PAGES_PER_STEP = 256;

export interface ChatSessionMeta {
  createdAt: number;
  title: string;
}

/**
 * The history database. It holds two families of sessions under the same ids: the conversations that models receive
 * ("chat sessions") and what the chat view shows of them ("UI sessions"); neither follows the other's changes.
 */
export class HistorySqliteStore {
  static readonly initializeDatabase = initializeHistoryDatabase;

  readonly #filePath: string;
  readonly #database: SqliteDatabase;
  readonly #chats: ChatSessionTables;
  readonly #views: UiSessionTables;

  constructor({ filePath }: { filePath: string }) {
    this.#filePath = filePath;
    this.#database = openRequiredDatabase('history', filePath, HistorySqliteStore.initializeDatabase);
    this.#chats = new ChatSessionTables(this.#database);
    this.#views = new UiSessionTables(this.#database);
  }

  /** The folder of the database, where whatever else belongs to conversations is kept too. */
  get directory(): string {
    return dirname(this.#filePath);
  }

  /** Whether the file is a history database; looks without creating or changing anything. */
  static hasInitializedStore(filePath: string): boolean {
    if (!existsSync(filePath)) return false;
    const database = openSqliteDatabase(filePath, { readonly: true });
    try {
      const tables = `'history_meta', 'chat_sessions', 'ui_sessions'`;
      return (
        database
          .prepare(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name IN (${tables}) LIMIT 1`)
          .get() !== undefined
      );
    } finally {
      database.close();
    }
  }

  getFilePath(): string {
    return this.#filePath;
  }

  dropOldVersions(): void {
    this.#database.dropOldVersions();
  }

  /** Gives the room of what has been deleted back to the disk, in steps between which everything else goes on. */
  async shrink(): Promise<void> {
    const countFree = this.#database.prepare<{ freelist_count: number }>('PRAGMA freelist_count');
    const readFree = () => countFree.get()?.freelist_count ?? 0;
    let before = Number.POSITIVE_INFINITY;
    // A file of another kind never has fewer.
    for (let free = readFree(); free > 0 && free < before; free = readFree()) {
      before = free;
      this.#database.pragma(`incremental_vacuum(${PAGES_PER_STEP})`);
      await setImmediate();
    }
    this.dropOldVersions();
  }

  close(): void {
    this.#database.close();
  }

  getMeta(key: string): string | null {
    const row = this.#database
      .prepare<{ value: string }>('SELECT value FROM history_meta WHERE key = ?')
      .get(key);
    return row?.value ?? null;
  }

  setMeta(key: string, value: string): void {
    this.#database
      .prepare(
        'INSERT INTO history_meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
      )
      .run(key, value);
  }

  deleteMeta(key: string): void {
    this.#database.prepare('DELETE FROM history_meta WHERE key = ?').run(key);
  }

  loadChatSession(sessionId: string): StoredChatSession | null {
    return this.#chats.load(sessionId);
  }

  /** A session whose messages are read from the file while they are iterated, for readers that pause in between. */
  openChatSession(sessionId: string): OpenChatSession | null {
    return this.#chats.open(sessionId);
  }

  /** Latest update first; reads no message. */
  listChatSessionSummaries(): ChatSessionSummary[] {
    return this.#chats.listSummaries();
  }

  /** Every session with all its messages: only for work that needs the whole store. */
  listChatSessions(): StoredChatSession[] {
    return this.listChatSessionSummaries().flatMap(({ id }) => this.loadChatSession(id) ?? []);
  }

  /** The ids of the session, its branches, and what it is a branch of. */
  listChatSessionKin(sessionId: string): string[] {
    return this.#chats.listKin(sessionId);
  }

  getChatSessionMeta(sessionId: string): ChatSessionMeta | null {
    const head = this.#chats.loadHead(sessionId);
    return head && { createdAt: head.createdAt, title: head.title };
  }

  /** When the session was last written; every save moves it on. */
  getChatSessionUpdatedAt(sessionId: string): number | undefined {
    return this.#chats.loadHead(sessionId)?.updatedAt;
  }

  /** The stored messages as text, unparsed. */
  loadSessionMessageState(sessionId: string): StoredMessageText[] {
    return this.#chats.loadMessageTexts(sessionId);
  }

  /**
   * Writes the session row and those messages that are new or changed. A caller who knows that the messages before
   * position `from` are stored as they are leaves them out: a save after a turn then costs the turn, not the whole
   * conversation.
   */
  saveChatSession(session: StoredChatSession, from = 0): void {
    this.#chats.save(session, from);
  }

  deleteChatSessions(sessionIds: readonly string[]): void {
    this.#chats.delete(sessionIds);
  }

  clearChatSessions(): void {
    this.#chats.clear();
  }

  renameChatSession(sessionId: string, title: string, updatedAt: number): void {
    this.#chats.rename(sessionId, title, updatedAt);
  }

  loadUiSession(sessionId: string): UiSession | null {
    return this.#views.load(sessionId);
  }

  /** Latest update first; reads no messages but the first question of a chat without a title. */
  listUiSessionSummaries(): UiSessionSummary[] {
    return this.#views.listSummaries();
  }

  /** Every session with all its messages: only for work that needs the whole store. */
  listUiSessions(): UiSession[] {
    return this.listUiSessionSummaries().flatMap(({ id }) => this.loadUiSession(id) ?? []);
  }

  /** Writes the sessions whole: all of them, or none when one fails. */
  saveUiSessions(entries: readonly UiSessionEntry[]): void {
    this.#views.save(entries);
  }

  /**
   * Makes the stored messages from position `from` on those of `messages`, the session's whole list; answers how many
   * were written. `from` must not lie beyond the stored messages.
   */
  appendUiSessionMessages(
    sessionId: string,
    messages: readonly UiMessage[],
    from: number,
    summary?: UiSessionSummary,
  ): number {
    return this.#views.append(sessionId, messages, from, summary);
  }

  countUiSessionMessages(sessionId: string): number {
    return this.#views.countMessages(sessionId);
  }

  listUiSessionImages(sessionId: string): [id: string, usedAt: number][] {
    return this.#views.listImages(sessionId);
  }

  deleteUiSessions(sessionIds: readonly string[]): void {
    this.#views.delete(sessionIds);
  }

  renameUiSession(sessionId: string, title: string, updatedAt: number): void {
    this.#views.rename(sessionId, title, updatedAt);
  }
}
