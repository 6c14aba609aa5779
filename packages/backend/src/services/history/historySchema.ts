import type { SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';

/** What holds for the connection, not for the file, and is therefore set at every open. */
const PRAGMAS = [
  // Counts only for a new file: what is deleted can be given back to the disk bit by bit.
  'auto_vacuum = INCREMENTAL',
  'foreign_keys = ON',
  'journal_mode = WAL',
  'synchronous = NORMAL',
  // A secret that was erased from a chat must not stay behind in a freed page.
  'secure_delete = ON',
  'temp_store = MEMORY',
  // A negative size counts KiB.
  'cache_size = -32000',
];

const SCHEMA = `
CREATE TABLE IF NOT EXISTS history_meta (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS chat_sessions (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  last_checkpoint_offset INTEGER NOT NULL DEFAULT 0,
  last_profile_max_tokens INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS chat_session_messages (
  session_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  message_id TEXT NOT NULL,
  message_type TEXT NOT NULL,
  message_data_json TEXT NOT NULL,
  PRIMARY KEY (session_id, position),
  UNIQUE (session_id, message_id),
  FOREIGN KEY (session_id) REFERENCES chat_sessions(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_chat_session_messages_session_id
  ON chat_session_messages (session_id, position);

CREATE TABLE IF NOT EXISTS ui_sessions (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  updated_at INTEGER NOT NULL,
  messages_count INTEGER NOT NULL DEFAULT 0,
  last_message_preview TEXT NOT NULL DEFAULT ''
);

CREATE TABLE IF NOT EXISTS ui_session_messages (
  session_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  ui_message_id TEXT NOT NULL,
  backend_message_id TEXT,
  role TEXT NOT NULL,
  message_type TEXT NOT NULL,
  content TEXT NOT NULL,
  metadata_json TEXT,
  timestamp INTEGER NOT NULL,
  streaming INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (session_id, position),
  UNIQUE (ui_message_id),
  FOREIGN KEY (session_id) REFERENCES ui_sessions(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_ui_session_messages_session_id
  ON ui_session_messages (session_id, position);

CREATE INDEX IF NOT EXISTS idx_ui_session_messages_backend_message
  ON ui_session_messages (session_id, backend_message_id);

CREATE INDEX IF NOT EXISTS idx_ui_sessions_updated_at
  ON ui_sessions (updated_at DESC);
`;

/** Prepares an open connection for the history: settings, tables and indexes; what exists stays as it is. */
export function initializeHistoryDatabase(database: SqliteDatabase): void {
  for (const pragma of PRAGMAS) database.pragma(pragma);
  database.exec(SCHEMA);
}
