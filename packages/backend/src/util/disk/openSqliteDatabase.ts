import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { closeToOthers, modeOfNewFile } from './closeToOthers.ts';

/** How long a statement waits for another process that is writing the same file. */
const BUSY_TIMEOUT_MS = 5000;

/** How much later a transaction reaches the disk at least, with those that follow it. */
const SYNC_DELAY_MS = 200;

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

export type SqliteParameters = SQLInputValue[] | [named: Record<string, SQLInputValue>];

/** A prepared statement whose rows have the shape `Row`, as the caller's own schema guarantees. */
export interface SqliteStatement<Row> {
  run(...parameters: SqliteParameters): { changes: number };
  get(...parameters: SqliteParameters): Row | undefined;
  all(...parameters: SqliteParameters): Row[];
}

/** An open database file. Every call is synchronous and blocks the event loop until it is done. */
export class SqliteDatabase {
  readonly #connection: DatabaseSync;
  #syncTimer: NodeJS.Timeout | undefined;

  constructor(connection: DatabaseSync) {
    this.#connection = connection;
  }

  /** Runs a script of statements. */
  exec(script: string): void {
    this.#connection.exec(script);
  }

  /** Sets a pragma, as in `pragma('journal_mode = WAL')`. */
  pragma(setting: string): void {
    this.#connection.exec(`PRAGMA ${setting}`);
  }

  prepare<Row = never>(sql: string): SqliteStatement<Row> {
    return this.#connection.prepare(sql) as unknown as SqliteStatement<Row>;
  }

  /**
   * Runs `work`; its statements take effect together, or not at all when it throws. A moment later they outlive a power
   * failure, too.
   */
  transaction<Result>(work: () => Result): Result {
    this.#connection.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#connection.exec('COMMIT');
      this.#syncTimer ??= setTimeout(() => void this.#syncLog(), SYNC_DELAY_MS).unref();
      return result;
    } catch (error) {
      // SQLite has already rolled back after some errors, a full disk among them.
      if (this.#connection.isTransaction) this.#connection.exec('ROLLBACK');
      throw error;
    }
  }

  /** Where SQLite waits for the disk only now and then, the system would keep the log to itself for half a minute. */
  async #syncLog(): Promise<void> {
    this.#syncTimer = undefined;
    try {
      await using log = await open(`${this.#connection.location()}-wal`, 'r+');
      await log.datasync();
    } catch {
      // It went with its database, or there is none. SQLite itself tells of a disk that fails.
    }
  }

  /** Empties the write-ahead log, which still holds what has been overwritten or deleted since its last reuse. */
  dropOldVersions(): void {
    this.pragma('wal_checkpoint(TRUNCATE)');
  }

  close(): void {
    this.#connection.close();
  }
}

/**
 * Opens a database file, the one way for every store; creates it and its directory unless `readonly` is set. Wherever it
 * lies, others cannot read it.
 */
export function openSqliteDatabase(filePath: string, options: { readonly?: boolean } = {}): SqliteDatabase {
  if (!options.readonly && filePath !== ':memory:') {
    mkdirSync(dirname(filePath), { recursive: true });
    if (!existsSync(filePath)) writeFileSync(filePath, '', { flag: 'a', mode: modeOfNewFile(filePath) });
    // SQLite gives new ones beside it the same rights.
    for (const end of ['', '-wal', '-shm']) closeToOthers(filePath + end);
  }
  const connection = new DatabaseSync(filePath, {
    readOnly: options.readonly ?? false,
    timeout: BUSY_TIMEOUT_MS,
    // As in SQLite itself: a store that wants its foreign keys enforced says so.
    enableForeignKeyConstraints: false,
  });
  return new SqliteDatabase(connection);
}

/** Opens and sets up a database that no host starts without. */
export function openRequiredDatabase(
  what: string,
  filePath: string,
  setUp: (database: SqliteDatabase) => void,
): SqliteDatabase {
  return explainRefusal(what, filePath, () => {
    const database = openSqliteDatabase(filePath);
    setUp(database);
    return database;
  });
}

/** Runs what no host starts without. SQLite's own words say neither which file they mean nor what helps. */
export function explainRefusal<Result>(what: string, filePath: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    const cure = isDamage(error)
      ? '. Move it away, with its -wal file if there is one; then restore a copy, or start again with an empty one.'
      : '';
    throw new Error(`The ${what} ${filePath} cannot be opened: ${messageOf(error)}${cure}`, { cause: error });
  }
}

function isDamage(error: unknown): boolean {
  const { errcode } = error as { errcode?: number };
  // The upper bits of an extended code only say more of the same.
  return errcode !== undefined && [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff);
}
