import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type {
  ChatSessionSummary,
  StoredChatMessage,
  StoredChatSession,
} from '@tovrel/shared/chat/chatSessions.ts';
import type { SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { deleteRows } from './deleteRows.ts';
import { explainFailure } from './explainFailure.ts';

/** How many messages a reader that yields between messages takes from the file at a time. */
const PAGE_SIZE = 32;

type SessionRow = {
  id: string;
  title: string;
  last_checkpoint_offset: number;
  last_profile_max_tokens: number | null;
  created_at: number;
  updated_at: number;
};

/** A message as it lies in the file: its record as JSON text. */
export interface StoredMessageText {
  id: string;
  type: string;
  position: number;
  jsonText: string;
}

/** A session whose messages are read while they are iterated. */
export type OpenChatSession = Omit<StoredChatSession, 'messages'> & { messages: Iterable<StoredChatMessage> };

/** The conversations that models receive: one row a session, one row a message. */
export class ChatSessionTables {
  readonly #database: SqliteDatabase;
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SqliteDatabase) {
    this.#database = database;
    this.#statements = prepareStatements(database);
  }

  load(sessionId: string): StoredChatSession | null {
    const row = this.#statements.selectSession.get(sessionId);
    if (!row) return null;
    return { ...readSession(row), messages: this.loadMessageTexts(sessionId).map(parseMessage) };
  }

  open(sessionId: string): OpenChatSession | null {
    const row = this.#statements.selectSession.get(sessionId);
    return row ? { ...readSession(row), messages: this.#iterateMessages(sessionId) } : null;
  }

  /** Latest update first. */
  listSummaries(): ChatSessionSummary[] {
    return this.#statements.selectSummaries
      .all()
      .map((row) => ({ ...readSession(row), messagesCount: row.messages_count }));
  }

  /** The sessions that have a message in common with this one, and itself: branches keep the messages they begin with. */
  listKin(sessionId: string): string[] {
    return this.#statements.selectKin.all(sessionId).map(({ id }) => id);
  }

  /** The session without its messages. */
  loadHead(sessionId: string): Omit<StoredChatSession, 'messages'> | null {
    const row = this.#statements.selectSession.get(sessionId);
    return row ? readSession(row) : null;
  }

  loadMessageTexts(sessionId: string, from = 0): StoredMessageText[] {
    return this.#statements.selectMessages.all(sessionId, from, -1);
  }

  /** Writes the session row and, of the messages from position `from` on, those that are new or changed. */
  save(session: StoredChatSession, from = 0): void {
    this.#statements.upsertSession.run(...sessionValues(session));
    const rows = session.messages.map((message, index) => ({
      id: message.id,
      type: message.type,
      position: from + index,
      jsonText: JSON.stringify(message.data),
    }));
    this.#writeMessages(session.id, rows, this.loadMessageTexts(session.id, from));
  }

  /** Adds a session that is not stored yet, as a part of the caller's transaction. */
  insert(session: StoredChatSession): void {
    this.#statements.insertSession.run(...sessionValues(session));
    session.messages.forEach(({ id, type, data }, position) => {
      explainFailure(`message ${position + 1} (${id})`, () => {
        this.#statements.insertMessage.run(session.id, position, id, type, JSON.stringify(data));
      });
    });
  }

  delete(sessionIds: readonly string[]): void {
    deleteRows(this.#database, this.#statements.deleteSession, sessionIds);
  }

  clear(): void {
    this.#database.exec('DELETE FROM chat_sessions');
  }

  rename(sessionId: string, title: string, updatedAt: number): void {
    this.#statements.renameSession.run(title, updatedAt, sessionId);
  }

  /** Both lists begin at the same position. Texts are compared as they lie: parsing a long history is slow. */
  #writeMessages(sessionId: string, rows: StoredMessageText[], stored: StoredMessageText[]): void {
    const firstMoved = stored.findIndex((row, index) => row.id !== rows[index]?.id);
    const inPlace = firstMoved === -1 ? stored : stored.slice(0, firstMoved);
    const changed = rows.filter(
      (row, index) => row.type !== inPlace[index]?.type || row.jsonText !== inPlace[index].jsonText,
    );
    if (firstMoved === -1 && changed.length === 0) return;
    this.#database.transaction(() => {
      // Positions are the key, so no row can move past another one: those that moved go first and come back anew.
      if (firstMoved !== -1) this.#statements.deleteMessages.run(sessionId, stored[firstMoved]!.position);
      for (const { id, type, position, jsonText } of changed) {
        this.#statements.upsertMessage.run(sessionId, position, id, type, jsonText);
      }
    });
  }

  *#iterateMessages(sessionId: string): Generator<StoredChatMessage> {
    let from = 0;
    while (true) {
      const page = this.#statements.selectMessages.all(sessionId, from, PAGE_SIZE);
      yield* page.map(parseMessage);
      if (page.length < PAGE_SIZE) return;
      from = page.at(-1)!.position + 1;
    }
  }
}

function readSession(row: SessionRow): Omit<StoredChatSession, 'messages'> {
  return {
    id: row.id,
    title: row.title,
    lastCheckpointOffset: row.last_checkpoint_offset,
    ...(row.last_profile_max_tokens !== null && { lastProfileMaxTokens: row.last_profile_max_tokens }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

function sessionValues(session: StoredChatSession) {
  return [
    session.id,
    session.title,
    session.lastCheckpointOffset,
    session.lastProfileMaxTokens ?? null,
    session.createdAt,
    session.updatedAt,
  ];
}

function parseMessage({ id, type, jsonText }: StoredMessageText): StoredChatMessage {
  return { id, type, data: JSON.parse(jsonText) as ChatMessage };
}

function prepareStatements(database: SqliteDatabase) {
  const insertSession = `
    INSERT INTO chat_sessions
      (id, title, last_checkpoint_offset, last_profile_max_tokens, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?)`;
  const insertMessage = `
    INSERT INTO chat_session_messages (session_id, position, message_id, message_type, message_data_json)
    VALUES (?, ?, ?, ?, ?)`;
  return {
    selectSession: database.prepare<SessionRow>('SELECT * FROM chat_sessions WHERE id = ?'),
    // Positions have no gaps, so the last one tells the count without a walk over all messages.
    selectSummaries: database.prepare<SessionRow & { messages_count: number }>(`
      SELECT *, COALESCE(
        (SELECT MAX(position) + 1 FROM chat_session_messages WHERE session_id = chat_sessions.id), 0
      ) AS messages_count
      FROM chat_sessions
      ORDER BY updated_at DESC`),
    // A negative limit is none.
    selectMessages: database.prepare<StoredMessageText>(`
      SELECT message_id AS id, message_type AS type, position, message_data_json AS jsonText
      FROM chat_session_messages
      WHERE session_id = ? AND position >= ?
      ORDER BY position
      LIMIT ?`),
    selectKin: database.prepare<{ id: string }>(`
      SELECT DISTINCT session_id AS id
      FROM chat_session_messages
      WHERE message_id IN (SELECT message_id FROM chat_session_messages WHERE session_id = ?)`),
    insertSession: database.prepare(insertSession),
    upsertSession: database.prepare(`${insertSession}
      ON CONFLICT (id) DO UPDATE SET
        title = excluded.title,
        last_checkpoint_offset = excluded.last_checkpoint_offset,
        last_profile_max_tokens = excluded.last_profile_max_tokens,
        updated_at = excluded.updated_at`),
    insertMessage: database.prepare(insertMessage),
    upsertMessage: database.prepare(`${insertMessage}
      ON CONFLICT (session_id, position) DO UPDATE SET
        message_id = excluded.message_id,
        message_type = excluded.message_type,
        message_data_json = excluded.message_data_json`),
    deleteMessages: database.prepare(
      'DELETE FROM chat_session_messages WHERE session_id = ? AND position >= ?',
    ),
    deleteSession: database.prepare('DELETE FROM chat_sessions WHERE id = ?'),
    renameSession: database.prepare('UPDATE chat_sessions SET title = ?, updated_at = ? WHERE id = ?'),
  };
}
