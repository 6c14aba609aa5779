import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

/** How long a statement waits for another process that is writing the same file. */
const BUSY_TIMEOUT_MS = 5000;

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

  /** Runs `work`; its statements take effect together, or not at all when it throws. */
  transaction<Result>(work: () => Result): Result {
    this.#connection.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#connection.exec('COMMIT');
      return result;
    } catch (error) {
      // SQLite has already rolled back after some errors, a full disk among them.
      if (this.#connection.isTransaction) this.#connection.exec('ROLLBACK');
      throw error;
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

/** Opens a database file, the one way for every store; creates it and its directory unless `readonly` is set. */
export function openSqliteDatabase(filePath: string, options: { readonly?: boolean } = {}): SqliteDatabase {
  if (!options.readonly) mkdirSync(dirname(filePath), { recursive: true });
  const connection = new DatabaseSync(filePath, {
    readOnly: options.readonly ?? false,
    timeout: BUSY_TIMEOUT_MS,
    // As in SQLite itself: a store that wants its foreign keys enforced says so.
    enableForeignKeyConstraints: false,
  });
  return new SqliteDatabase(connection);
}

/** Opens and sets up a database that no host starts without. SQLite's own words do not say which file they mean. */
export function openRequiredDatabase(
  what: string,
  filePath: string,
  setUp: (database: SqliteDatabase) => void,
): SqliteDatabase {
  try {
    const database = openSqliteDatabase(filePath);
    setUp(database);
    return database;
  } catch (error) {
    throw new Error(`The ${what} ${filePath} cannot be opened: ${messageOf(error)}`, { cause: error });
  }
}
