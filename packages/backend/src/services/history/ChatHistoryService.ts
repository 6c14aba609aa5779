import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type {
  ChatSession,
  ChatSessionSummary,
  StoredChatMessage,
  StoredChatSession,
} from '@tovrel/shared/chat/chatSessions.ts';
import { countCommonHead } from '../../util/countCommonHead.ts';
import type { ChatSessionMeta, HistorySqliteStore } from './HistorySqliteStore.ts';

/** A run may still be finishing its newest records in place, so they are always compared with what is stored. */
const RECHECKED_MESSAGES = 100;

/** What a run leaves in the database while it works; one found at the next start tells that the run was cut off. */
export interface RunMarker {
  /** The run's id in the ledger. */
  runId: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** The beginning of the run's input. */
  inputPreview: string;
}

/** The messages of a session as the database held them at its update time `updatedAt`. */
interface StoredState {
  updatedAt: number;
  ids: string[];
  records: ChatMessage[];
}

/** The agent's door to its stored conversations and to the markers of interrupted runs. */
export class ChatHistoryService {
  readonly #store: HistorySqliteStore;
  /**
   * Lives as long as the run that holds the session. A record is a value: the same object in the same place is
   * stored already, which spares a save the comparison of the whole conversation.
   */
  readonly #storedStates = new WeakMap<ChatSession, StoredState>();
  /** Sessions whose last save failed, as on a full disk: they go on from here until a save succeeds. */
  readonly #unsaved = new Map<string, ChatSession>();

  constructor({ store }: { store: HistorySqliteStore }) {
    this.#store = store;
  }

  get directory(): string {
    return this.#store.directory;
  }

  /**
   * Stores the session. A title that is stored already stays; only `renameSession` changes it. A session that cannot be
   * written goes on from here all the same, unless the change is all or nothing.
   */
  saveSession(session: ChatSession, { isAllOrNothing = false } = {}): void {
    if (!isAllOrNothing) this.#unsaved.set(session.id, { ...session });
    this.#write(session);
    this.#unsaved.delete(session.id);
  }

  #write(session: ChatSession): void {
    const stored = this.#store.getChatSessionMeta(session.id);
    const lastUpdate = this.#store.getChatSessionUpdatedAt(session.id) ?? 0;
    // Always later than the last one, so that the time also tells whether somebody else has written since.
    const updatedAt = Math.max(Date.now(), lastUpdate + 1);
    const state = createStoredState(updatedAt, session.messages);
    const known = this.#storedStates.get(session);
    const unchangedCount = known?.updatedAt === lastUpdate ? countUnchanged(known, state) : 0;
    const from = Math.max(0, unchangedCount - RECHECKED_MESSAGES);
    this.#store.saveChatSession(
      {
        id: session.id,
        title: stored?.title ?? session.title,
        messages: state.records
          .slice(from)
          .map((data, index) => toStoredMessage(state.ids[from + index]!, data)),
        lastCheckpointOffset: session.lastCheckpointOffset,
        lastProfileMaxTokens: session.lastProfileMaxTokens,
        createdAt: stored?.createdAt || updatedAt,
        updatedAt,
      },
      from,
    );
    this.#storedStates.set(session, state);
  }

  loadSession(sessionId: string): ChatSession | null {
    const unsaved = this.#unsaved.get(sessionId);
    if (unsaved) return { ...unsaved };
    const stored = this.#store.loadChatSession(sessionId);
    if (!stored) return null;
    const session: ChatSession = {
      id: stored.id,
      title: stored.title,
      messages: new Map(stored.messages.map(({ id, data }) => [id, data])),
      lastCheckpointOffset: stored.lastCheckpointOffset,
      ...(stored.lastProfileMaxTokens !== undefined && { lastProfileMaxTokens: stored.lastProfileMaxTokens }),
    };
    this.#storedStates.set(session, createStoredState(stored.updatedAt, session.messages));
    return session;
  }

  /** The creation time and the title, without reading a message. */
  getSessionMeta(sessionId: string): ChatSessionMeta | null {
    return this.#store.getChatSessionMeta(sessionId);
  }

  /** The ids of the session, its branches, and what it is a branch of. */
  listKin(sessionId: string): string[] {
    return [...new Set([sessionId, ...this.#store.listChatSessionKin(sessionId)])];
  }

  setRunMarker(sessionId: string, marker: RunMarker): void {
    this.#store.setMeta(runMarkerKey(sessionId), JSON.stringify(marker));
  }

  /** The marker of a run that never came to its end; anything unreadable counts as none. */
  getRunMarker(sessionId: string): RunMarker | null {
    const text = this.#store.getMeta(runMarkerKey(sessionId));
    if (!text) return null;
    try {
      const marker = JSON.parse(text) as Partial<RunMarker> | null;
      return typeof marker?.runId === 'string' ? (marker as RunMarker) : null;
    } catch {
      return null;
    }
  }

  clearRunMarker(sessionId: string): void {
    this.#store.deleteMeta(runMarkerKey(sessionId));
  }

  /** Every session with all its messages: only for work that needs the whole store. */
  getAllSessions(): StoredChatSession[] {
    return this.#store.listChatSessions();
  }

  /** Latest update first. */
  getAllSessionSummaries(): ChatSessionSummary[] {
    return this.#store.listChatSessionSummaries();
  }

  deleteSession(sessionId: string): void {
    this.deleteSessions([sessionId]);
  }

  deleteSessions(sessionIds: readonly string[]): void {
    for (const id of sessionIds) this.#unsaved.delete(id);
    this.#store.deleteChatSessions(sessionIds);
    for (const id of sessionIds) this.clearRunMarker(id);
  }

  /** Gives the room of deleted sessions back to the disk. */
  shrink(): Promise<void> {
    return this.#store.shrink();
  }

  clearAll(): void {
    this.#unsaved.clear();
    this.#store.clearChatSessions();
  }

  renameSession(sessionId: string, title: string): void {
    this.#store.renameChatSession(sessionId, title, Date.now());
  }

  /** Leaves in the history's files only what the sessions say now. */
  dropOldVersions(): void {
    this.#store.dropOldVersions();
  }

  /** The session with its times and message types; on a full disk, an export elsewhere is what can still save it. */
  exportSession(sessionId: string): StoredChatSession | null {
    const stored = this.#store.loadChatSession(sessionId);
    const unsaved = this.#unsaved.get(sessionId);
    if (!unsaved) return stored;
    const updatedAt = Date.now();
    return {
      ...unsaved,
      title: stored?.title ?? unsaved.title,
      messages: Array.from(unsaved.messages, ([id, data]) => toStoredMessage(id, data)),
      createdAt: stored?.createdAt ?? updatedAt,
      updatedAt,
    };
  }
}

function toStoredMessage(id: string, data: ChatMessage): StoredChatMessage {
  return { id, type: data.type ?? 'unknown', data };
}

function runMarkerKey(sessionId: string): string {
  return `run-marker:${sessionId}`;
}

function createStoredState(updatedAt: number, messages: Map<string, ChatMessage>): StoredState {
  return { updatedAt, ids: [...messages.keys()], records: [...messages.values()] };
}

function countUnchanged(before: StoredState, { ids, records }: StoredState): number {
  return Math.min(countCommonHead(before.records, records), countCommonHead(before.ids, ids));
}
