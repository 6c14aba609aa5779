/*
 * Maps chat sessions to two SQLite tables and back, with statements prepared once in the
 * constructor. A message's position is its index in the session's list, which is how order
 * survives the round trip and how `append` can leave an unchanged head alone. `save` and `append`
 * open their own transaction, while `insert` joins the caller's. The session row is filled from a
 * summary and the message rows from the list, so both must describe the same conversation.
 */
import { NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import type {
  UiMessage,
  UiMessageMetadata,
  UiSession,
  UiSessionSummary,
} from '@tovrel/shared/chat/chatView.ts';
import type { SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { deleteRows } from './deleteRows.ts';
import { explainFailure } from './explainFailure.ts';
import { restoreLegacyAutoTitle } from './uiHistoryHelpers.ts';

/** What a session row shows of its last message when the caller gives no summary. */
const PREVIEW_LENGTH = 200;

type SessionRow = {
  id: string;
  title: string;
  updated_at: number;
  /**
   * Copied from the summary at each write, not counted from the rows; `countMessages` does count
   * them.
   */
  messages_count: number;
  last_message_preview: string;
};

type MessageRow = {
  ui_message_id: string;
  backend_message_id: string | null;
  role: UiMessage['role'];
  message_type: UiMessage['type'];
  content: string;
  /**
   * JSON text, or null for a message without metadata.
   */
  metadata_json: string | null;
  timestamp: number;
  streaming: number;
};

/** A session to write whole, with the summary that its row shows. */
export interface UiSessionEntry {
  /**
   * Its id must equal that of the summary: the session row is written under the summary's id, the
   * messages under this one. The stored title and time also come from the summary.
   */
  session: UiSession;
  summary: UiSessionSummary;
}

/** The conversations as the chat view shows them: one row a session, one row a message. */
export class UiSessionTables {
  readonly #database: SqliteDatabase;
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SqliteDatabase) {
    this.#database = database;
    this.#statements = prepareStatements(database);
  }

  /**
   * An unknown id gives null, a known session without messages an empty list. The stored count and
   * preview are not used here.
   */
  load(sessionId: string): UiSession | null {
    const row = this.#statements.selectSession.get(sessionId);
    if (!row) return null;
    const messages = this.#statements.selectMessages.all(sessionId).map(readMessage);
    return { id: row.id, title: row.title, messages, updatedAt: row.updated_at };
  }

  /** Latest update first. */
  listSummaries(): UiSessionSummary[] {
    const { selectSummaries, selectFirstInput } = this.#statements;
    // The first user message is looked up inside a callback, so the extra query runs for a row
    // only if the title helper asks for it. Without a user message the callback gives undefined.
    return selectSummaries.all().map((row) => ({
      id: row.id,
      title: restoreLegacyAutoTitle(row.title, () => selectFirstInput.get(row.id)?.content),
      updatedAt: row.updated_at,
      messagesCount: row.messages_count,
      lastMessagePreview: row.last_message_preview,
    }));
  }

  /** Writes the sessions whole: all of them, or none when one fails. */
  save(entries: readonly UiSessionEntry[]): void {
    if (entries.length === 0) return;
    this.#database.transaction(() => {
      for (const { session, summary } of entries) {
        this.#statements.upsertSession.run(...summaryValues(summary));
        // Positions start at 0, so this removes all old messages. Without it, the rows beyond the
        // end of a shorter new list would stay, as the inserts below replace nothing.
        this.#statements.deleteMessages.run(session.id, 0);
        this.#insertMessages(session);
      }
    });
  }

  /** Adds a session that is not stored yet, as a part of the caller's transaction. */
  insert({ session, summary }: UiSessionEntry): void {
    // A plain insert, unlike the upsert in `save`: an id that is already stored makes it fail
    // instead of being overwritten.
    this.#statements.insertSession.run(...summaryValues(summary));
    this.#insertMessages(session);
  }

  /** Makes the stored messages from position `from` on those of the list; answers how many were written. */
  append(
    sessionId: string,
    messages: readonly UiMessage[],
    from: number,
    summary: UiSessionSummary = this.#summarize(sessionId, messages, from),
  ): number {
    // With five messages and `from` 3, the rows at 0 to 2 stay as they are, those from 3 on are
    // deleted, positions 3 and 4 are written, and the answer is 2. The caller must know that the
    // first `from` rows still match the list, as nothing here compares them. If `from` equals the
    // length, the call only trims surplus rows and updates the session row.
    const tail = messages.slice(from);
    this.#database.transaction(() => {
      // Creates the session row if there is none yet, so a first write can come through here with
      // `from` 0.
      this.#statements.upsertSession.run(...summaryValues(summary));
      this.#statements.deleteMessages.run(sessionId, from);
      tail.forEach((message, index) => {
        // The index counts within the tail, so `from` has to be added to get the position in the
        // whole list.
        this.#statements.replaceMessage.run(...messageValues(sessionId, from + index, message));
      });
    });
    return tail.length;
  }

  countMessages(sessionId: string): number {
    // An unknown session counts as 0: COUNT(*) yields a row even when nothing matches.
    return this.#statements.countMessages.get(sessionId)?.count ?? 0;
  }

  /** The ids of the images in the session, each with the time of its message. */
  listImages(sessionId: string): [id: string, usedAt: number][] {
    // The query searches the JSON text for the quoted key, which also keeps out rows with null
    // metadata. It is only a coarse filter, hence the empty default for metadata that matches
    // without having the key at its top level. An image used by two messages is listed twice.
    return this.#statements.selectImages.all(sessionId).flatMap(({ metadata_json, timestamp }) => {
      const { inputImages = [] } = JSON.parse(metadata_json) as UiMessageMetadata;
      // The return type is spelled out because TypeScript would otherwise infer an array of mixed
      // values, not a pair.
      return inputImages.map(({ attachmentId }): [string, number] => [attachmentId, timestamp]);
    });
  }

  delete(sessionIds: readonly string[]): void {
    deleteRows(this.#database, this.#statements.deleteSession, sessionIds);
  }

  rename(sessionId: string, title: string, updatedAt: number): void {
    // The values follow the placeholders in the SQL, where the id comes last. An unknown id
    // changes no row and raises no error.
    this.#statements.renameSession.run(title, updatedAt, sessionId);
  }

  #insertMessages({ id, messages }: UiSession): void {
    messages.forEach((message, position) => {
      // The failure text counts from 1, while the stored position counts from 0: the row at
      // position 0 is reported as message 1.
      explainFailure(`message ${position + 1} (${message.id})`, () => {
        this.#statements.insertMessage.run(...messageValues(id, position, message));
      });
    });
  }

  /**
   * Stands in when `append` gets no summary. A stored title is kept, and only a session without a
   * row gets the default one. The count covers the whole list, not just the part being written.
   */
  #summarize(id: string, messages: readonly UiMessage[], from: number): UiSessionSummary {
    const last = messages.slice(from).at(-1);
    return {
      id,
      title: this.#statements.selectSession.get(id)?.title ?? NEW_CHAT_TITLE,
      updatedAt: Date.now(),
      messagesCount: messages.length,
      lastMessagePreview: last?.content.slice(0, PREVIEW_LENGTH) ?? '',
    };
  }
}

/**
 * The order must match the column list of `insertSession`, as the values are bound by position.
 * The upsert needs no more than these five, since its update part reads them back through
 * `excluded`.
 */
function summaryValues({ id, title, updatedAt, messagesCount, lastMessagePreview }: UiSessionSummary) {
  return [id, title, updatedAt, messagesCount, lastMessagePreview];
}

/**
 * Ten values in the order of `messageColumns`, for both the insert and the replace statement. A
 * new column has to be added at the same place in both lists.
 */
function messageValues(sessionId: string, position: number, message: UiMessage) {
  return [
    sessionId,
    position,
    message.id,
    message.backendMessageId ?? null,
    message.role,
    message.type,
    message.content,
    message.metadata ? JSON.stringify(message.metadata) : null,
    message.timestamp,
    message.streaming ? 1 : 0,
  ];
}

/**
 * Null columns become absent keys, not keys that hold null. The round trip is not exact for
 * `streaming`: a message that left it out is stored as 0 and comes back with false.
 */
function readMessage(row: MessageRow): UiMessage {
  return {
    id: row.ui_message_id,
    role: row.role,
    type: row.message_type,
    content: row.content,
    ...(row.metadata_json && { metadata: JSON.parse(row.metadata_json) as UiMessageMetadata }),
    timestamp: row.timestamp,
    streaming: row.streaming !== 0,
    ...(row.backend_message_id !== null && { backendMessageId: row.backend_message_id }),
  };
}

/**
 * SQLite compiles a statement against the schema, so both tables must exist before this runs. The
 * return type also gives `#statements` its type, so a statement added here needs no second
 * declaration.
 */
function prepareStatements(database: SqliteDatabase) {
  // Shared by the plain insert and the upsert, which appends its conflict clause. That clause
  // updates the existing row in place instead of deleting it and adding a new one.
  const insertSession = `
    INSERT INTO ui_sessions (id, title, updated_at, messages_count, last_message_preview)
    VALUES (?, ?, ?, ?, ?)`;
  const messageColumns = `(session_id, position, ui_message_id, backend_message_id, role, message_type,
    content, metadata_json, timestamp, streaming) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;
  return {
    selectSession: database.prepare<SessionRow>('SELECT * FROM ui_sessions WHERE id = ?'),
    selectSummaries: database.prepare<SessionRow>('SELECT * FROM ui_sessions ORDER BY updated_at DESC'),
    selectMessages: database.prepare<MessageRow>(
      'SELECT * FROM ui_session_messages WHERE session_id = ? ORDER BY position',
    ),
    selectFirstInput: database.prepare<{ content: string }>(`
      SELECT content FROM ui_session_messages WHERE session_id = ? AND role = 'user' ORDER BY position LIMIT 1`),
    countMessages: database.prepare<{ count: number }>(
      'SELECT COUNT(*) AS count FROM ui_session_messages WHERE session_id = ?',
    ),
    selectImages: database.prepare<{ metadata_json: string; timestamp: number }>(`
      SELECT metadata_json, timestamp FROM ui_session_messages
      WHERE session_id = ? AND role = 'user' AND metadata_json LIKE '%"inputImages"%'`),
    insertSession: database.prepare(insertSession),
    upsertSession: database.prepare(`${insertSession}
      ON CONFLICT (id) DO UPDATE SET
        title = excluded.title,
        updated_at = excluded.updated_at,
        messages_count = excluded.messages_count,
        last_message_preview = excluded.last_message_preview`),
    insertMessage: database.prepare(`INSERT INTO ui_session_messages ${messageColumns}`),
    // A message id that another row still holds moves here: the newest list is the true one.
    replaceMessage: database.prepare(`INSERT OR REPLACE INTO ui_session_messages ${messageColumns}`),
    deleteMessages: database.prepare(
      'DELETE FROM ui_session_messages WHERE session_id = ? AND position >= ?',
    ),
    deleteSession: database.prepare('DELETE FROM ui_sessions WHERE id = ?'),
    renameSession: database.prepare('UPDATE ui_sessions SET title = ?, updated_at = ? WHERE id = ?'),
  };
}
