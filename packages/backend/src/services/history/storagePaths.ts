import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { ensurePrivateDirectory } from '../../util/disk/ensurePrivateDirectory.ts';

export const HISTORY_SQLITE_FILE_NAME = 'korvash-history.sqlite';
export const LEGACY_CHAT_HISTORY_FILE_NAME = 'korvash-chat-history.json';
export const LEGACY_UI_HISTORY_FILE_NAME = 'korvash-ui-history.json';

export interface HistoryStoragePaths {
  baseDir: string;
  sqliteDbPath: string;
  legacyChatHistoryPath: string;
  legacyUiHistoryPath: string;
}

/** The directory of every SQLite store, as the environment names it; only a host asks, and tells its stores. */
export function resolveHistoryStorageDir(): string {
  const configured = process.env.KORVASH_STORE_DIR?.trim() || process.env.KORBACKEND_DATA_DIR?.trim();
  return configured ? resolve(configured) : join(homedir(), '.korbackend-data');
}

/** The files of the conversation history; creates their directory, which holds what was typed into conversations. */
export function resolveHistoryStoragePaths(baseDir: string): HistoryStoragePaths {
  ensurePrivateDirectory(baseDir);
  return {
    baseDir,
    sqliteDbPath: join(baseDir, HISTORY_SQLITE_FILE_NAME),
    legacyChatHistoryPath: join(baseDir, LEGACY_CHAT_HISTORY_FILE_NAME),
    legacyUiHistoryPath: join(baseDir, LEGACY_UI_HISTORY_FILE_NAME),
  };
}
