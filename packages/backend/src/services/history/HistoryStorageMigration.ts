/*
 * Fills a new SQLite history database from two legacy JSON files and reports its progress on the
 * way. `run()` decides by what is on the disk: an existing database is kept and at most rebuilt;
 * otherwise the legacy files are read, written chunk by chunk into a draft, and the draft is
 * renamed into place. Progress lives in one state object, which is replaced at each step and
 * handed to the listener as a copy. The draft must be complete and closed before the rename, and
 * the legacy files are put away only after it, so an interrupted run leaves a usable starting
 * point for the next.
 */
import { existsSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import type { StoredChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiSession } from '@tovrel/shared/chat/chatView.ts';
import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import { IDLE_HISTORY_MIGRATION } from '@tovrel/shared/chat/historyMigration.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { openSqliteDatabase, type SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { ChatSessionTables } from './ChatSessionTables.ts';
import { explainFailure } from './explainFailure.ts';
import { HistorySqliteStore } from './HistorySqliteStore.ts';
import { backUpLegacyFile, readLegacyChatSessions, readLegacyUiSessions } from './legacyHistoryFiles.ts';
import { canRebuildHistoryFile, rebuildHistoryFile } from './rebuildHistoryFile.ts';
import {
  type HistoryStoragePaths,
  LEGACY_CHAT_HISTORY_FILE_NAME,
  LEGACY_UI_HISTORY_FILE_NAME,
  resolveHistoryStoragePaths,
} from './storagePaths.ts';
import { UiSessionTables } from './UiSessionTables.ts';
import { buildUiSessionSummary, sanitizeUiSession } from './uiHistoryHelpers.ts';

const log = logger('HistoryStorageMigration');

/** Sessions written in one transaction; between two of them the windows show the progress. */
const DEFAULT_CHUNK_SIZE = 24;

/**
 * `migrated` tells that this run built the database, even if the legacy files held no session and
 * both counts are 0.
 */
export interface HistoryMigrationResult {
  migrated: boolean;
  detectedLegacy: boolean;
  sqliteDbPath: string;
  migratedChatSessions: number;
  migratedUiSessions: number;
}

/** One of the two legacy files, on its way into the database. */
interface ImportSide<Session> {
  phase: 'migrating-backend' | 'migrating-ui';
  /** What the progress messages call its sessions. */
  kind: 'backend' | 'UI';
  fileName: string;
  sessions: Session[];
  /**
   * Hides the difference between the two sets of tables, so that `#import` needs one loop for both
   * sides.
   */
  insert(session: Session): void;
}

/**
 * Moves the conversations of the legacy JSON files into the history database, once. The database is built beside its
 * place and put there when it is complete; the legacy files stay as backups.
 */
export class HistoryStorageMigration {
  readonly #baseDir: string;
  readonly #chunkSize: number;
  readonly #onStateChange: ((state: HistoryMigrationState) => void) | undefined;
  /**
   * Replaced as a whole and not changed in place, since it starts out as the shared idle constant.
   */
  #state = IDLE_HISTORY_MIGRATION;

  constructor(options: {
    baseDir: string;
    chunkSize?: number;
    onStateChange?: (state: HistoryMigrationState) => void;
  }) {
    this.#baseDir = options.baseDir;
    // At least 1: with a chunk size of 0 the batches would be empty and the loop in `#import`
    // would never advance.
    this.#chunkSize = Math.max(1, options.chunkSize ?? DEFAULT_CHUNK_SIZE);
    this.#onStateChange = options.onStateChange;
  }

  getState(): HistoryMigrationState {
    return { ...this.#state };
  }

  async run(): Promise<HistoryMigrationResult> {
    const paths = resolveHistoryStoragePaths(this.#baseDir);
    this.#emit({ ...IDLE_HISTORY_MIGRATION, status: 'running', phase: 'detecting' });
    const hasLegacy = existsSync(paths.legacyChatHistoryPath) || existsSync(paths.legacyUiHistoryPath);
    // An existing database wins over legacy files that still lie beside it. They are then not read
    // again, and the result says `detectedLegacy: false`.
    if (!hasLegacy || existsSync(paths.sqliteDbPath)) {
      // The link, if there is one, is resolved first, so that the rebuild works on the real file.
      if (existsSync(paths.sqliteDbPath)) await this.#rebuild(realpathSync(paths.sqliteDbPath));
      this.#emitReady('History storage is ready.');
      return {
        migrated: false,
        detectedLegacy: false,
        sqliteDbPath: paths.sqliteDbPath,
        migratedChatSessions: 0,
        migratedUiSessions: 0,
      };
    }
    this.#emit({
      ...IDLE_HISTORY_MIGRATION,
      status: 'running',
      active: true,
      blocking: true,
      detectedLegacy: true,
      phase: 'reading',
      title: 'Migrating conversation history',
      message: `Detected legacy chat history files (${LEGACY_CHAT_HISTORY_FILE_NAME}, ${LEGACY_UI_HISTORY_FILE_NAME}). Reading stored data.`,
      totalUnits: 1,
    });
    try {
      return await this.#migrate(paths);
    } catch (error) {
      // Before the state is reported, the half-built draft goes. The spread below keeps the counts
      // and the percentage at which the migration stopped.
      discardDraft(draftPathOf(paths));
      this.#emit({
        ...this.#state,
        status: 'error',
        active: false,
        phase: 'error',
        title: 'Conversation history migration failed',
        message: 'The legacy chat history could not be migrated automatically.',
        error: messageOf(error),
      });
      // The listener has been told, but the caller must learn too that there is no result to go on
      // with.
      throw error;
    }
  }

  /** Once; where it fails, the file stays as it was. */
  async #rebuild(filePath: string): Promise<void> {
    try {
      // Returns before any state is emitted, so a file that needs no rebuild shows no "Preparing"
      // message.
      if (!canRebuildHistoryFile(filePath)) return;
      this.#emit({
        ...this.#state,
        active: true,
        blocking: true,
        phase: 'finalizing',
        title: 'Preparing conversation history',
        message: 'Building the history anew, so that deleted chats give their room back to the disk.',
        totalUnits: 1,
      });
      await rebuildHistoryFile(filePath);
    } catch (error) {
      // Only logged: the old file can still be used, and `run()` goes on to report that the
      // storage is ready.
      log.warn('The history could not be built anew:', error);
    }
  }

  async #migrate(paths: HistoryStoragePaths): Promise<HistoryMigrationResult> {
    const chatSessions = await readLegacyChatSessions(paths.legacyChatHistoryPath);
    const uiSessions = await readLegacyUiSessions(paths.legacyUiHistoryPath);
    // An empty side counts 0 units here but adds 1 when it is skipped, which the 3 extra units
    // leave room for. Two chats of three messages each and no UI session make 3 + 8 + 0 = 11:
    // after the chats 8 of 11 are done (73 %), after the empty side 9 (82 %), and `#emitReady`
    // fills up the rest.
    const totalUnits = 3 + countUnits(chatSessions) + countUnits(uiSessions);
    this.#state = { ...this.#state, completedUnits: 0, totalUnits };
    this.#emitProgress(
      'migrating-backend',
      `Migrating ${chatSessions.length} backend conversation sessions.`,
    );

    const draftPath = draftPathOf(paths);
    // A run that was cut short may have left a draft; the import must begin with an empty
    // database, or its sessions would meet the earlier ones.
    removeDatabase(draftPath);
    const database = openSqliteDatabase(draftPath);
    try {
      await this.#fill(database, chatSessions, uiSessions);
      // Only the main file moves. Closing writes the log into it too, but says nothing when the disk is full.
      database.pragma('wal_checkpoint(TRUNCATE)');
    } finally {
      // Closed on failure too, so that the draft is no longer open when `run()` deletes it, and on
      // success before it is renamed.
      database.close();
    }
    // `run()` comes here only when the main file is missing, so this is about a stray log beside
    // its place, which would otherwise be taken for that of the new file.
    removeDatabase(paths.sqliteDbPath);
    // From here on the next run finds the database. Were the legacy files put away first, a crash
    // in between would leave neither them nor a database in the expected places.
    renameSync(draftPath, paths.sqliteDbPath);
    for (const path of [paths.legacyChatHistoryPath, paths.legacyUiHistoryPath]) {
      if (existsSync(path)) backUpLegacyFile(path);
    }
    this.#emitReady('Conversation history migration finished.');
    return {
      migrated: true,
      detectedLegacy: true,
      sqliteDbPath: paths.sqliteDbPath,
      migratedChatSessions: chatSessions.length,
      migratedUiSessions: uiSessions.length,
    };
  }

  async #fill(
    database: SqliteDatabase,
    chatSessions: StoredChatSession[],
    uiSessions: UiSession[],
  ): Promise<void> {
    // The draft is new, so its tables must be created before anything below can write to them.
    HistorySqliteStore.initializeDatabase(database);
    const chats = new ChatSessionTables(database);
    await this.#import(database, {
      phase: 'migrating-backend',
      kind: 'backend',
      fileName: LEGACY_CHAT_HISTORY_FILE_NAME,
      sessions: chatSessions,
      insert: (session) => chats.insert(session),
    });
    this.#emitProgress('migrating-ui', `Migrating ${uiSessions.length} UI conversation sessions.`);
    const views = new UiSessionTables(database);
    await this.#import(database, {
      phase: 'migrating-ui',
      kind: 'UI',
      fileName: LEGACY_UI_HISTORY_FILE_NAME,
      sessions: uiSessions,
      insert: (session) => {
        // The summary is built from the sanitized session, so that both describe the same content.
        const sanitized = sanitizeUiSession(session);
        views.insert({ session: sanitized, summary: buildUiSessionSummary(sanitized) });
      },
    });
    this.#emitProgress('finalizing', 'Finalizing migrated history storage.');
    // Written after both imports, so these entries stand only in a database that has received the
    // sessions of both sides.
    const setMeta = database.prepare('INSERT INTO history_meta (key, value) VALUES (?, ?)');
    setMeta.run('history_schema_version', '1');
    setMeta.run('storage_format', 'sqlite');
    setMeta.run('legacy_json_migrated_at', String(Date.now()));
  }

  async #import<Session extends StoredChatSession | UiSession>(
    database: SqliteDatabase,
    { phase, kind, fileName, sessions, insert }: ImportSide<Session>,
  ): Promise<void> {
    // Without this the loop would not run even once, and a side without sessions would report
    // nothing.
    if (sessions.length === 0) {
      this.#addUnits(1);
      this.#emitProgress(phase, `No ${kind} conversation sessions required migration.`);
      return;
    }
    for (let done = 0; done < sessions.length; ) {
      const batch = sessions.slice(done, done + this.#chunkSize);
      database.transaction(() => {
        for (const session of batch) {
          explainFailure(`${fileName}: session ${session.id}`, () => insert(session));
        }
      });
      // Advances by what the batch really held: 50 sessions in chunks of 24 are reported as 24, 48
      // and 50.
      done += batch.length;
      this.#addUnits(countUnits(batch));
      this.#emitProgress(phase, `Migrated ${done} of ${sessions.length} ${kind} conversation sessions.`);
      // The database calls block the event loop; this pause lets pending work run, such as
      // delivering the progress.
      await setImmediate();
    }
  }

  #addUnits(count: number): void {
    // Changes the count silently; the `#emitProgress` that follows reports it.
    this.#state = { ...this.#state, completedUnits: this.#state.completedUnits + count };
  }

  #emitProgress(phase: HistoryMigrationState['phase'], message: string): void {
    const { completedUnits, totalUnits } = this.#state;
    // `totalUnits` is at least 3 once `#migrate` has set it, so this does not divide by zero.
    const percent = Math.min(100, Math.round((completedUnits * 100) / totalUnits));
    this.#emit({ ...this.#state, phase, message, percent });
  }

  #emitReady(message: string): void {
    const { detectedLegacy, totalUnits, percent } = this.#state;
    // Spelled out instead of spread from the old state, so that nothing of an earlier phase
    // lingers. Where no units were counted, the percentage stays as it was.
    this.#emit({
      status: 'done',
      ready: true,
      active: false,
      blocking: false,
      detectedLegacy,
      phase: 'done',
      title: 'History storage ready',
      message,
      completedUnits: totalUnits,
      totalUnits,
      percent: totalUnits > 0 ? 100 : percent,
    });
  }

  #emit(state: HistoryMigrationState): void {
    // Stored before the listener is called, so that a listener asking `getState()` sees the state
    // it is being told of.
    this.#state = state;
    this.#onStateChange?.(this.getState());
  }
}

/** A session counts one unit, and so does each of its messages. */
function countUnits(sessions: readonly { messages: readonly unknown[] }[]): number {
  // A session with four messages counts 5, and an empty one still 1.
  return sessions.reduce((sum, session) => sum + 1 + session.messages.length, 0);
}

/** Where the database is built. */
function draftPathOf({ sqliteDbPath }: HistoryStoragePaths): string {
  return `${sqliteDbPath}.migrating`;
}

/** Removes a database with what SQLite keeps beside it: a log left behind would be replayed into the next file. */
function removeDatabase(path: string): void {
  // `force` makes a missing file no error, as usually not all four are there.
  for (const suffix of ['', '-wal', '-shm', '-journal']) rmSync(path + suffix, { force: true });
}

function discardDraft(path: string): void {
  try {
    removeDatabase(path);
  } catch {
    // The next start removes it; what matters now is why the migration failed.
  }
}
