/*
 * Keeps changes, their step events and the hashes of approved definitions in an SQLite file. A
 * change goes from planned through approved to executing and then to an end, and each update
 * carries the status it requires in its WHERE clause, so the count of changed rows tells whether
 * it took place. Ends pass through a queue in memory that is tried again on reading, on the next
 * end and on closing; other writes are tried once. Reads and writes run inside log.attempt with a
 * fallback value, so callers get that instead of an error.
 */
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  openRequiredDatabase,
  type SqliteDatabase,
  type SqliteParameters,
} from '../../../util/disk/openSqliteDatabase.ts';
import { withoutNulls } from '../../../util/withoutNulls.ts';

const log = logger('ChangeLedger');

export const CHANGE_LEDGER_FILE_NAME = 'korvash-changes.sqlite';

/**
 * finishChange uses this list to decide what is queued: a status added here is treated as an end
 * and is retried when its write fails.
 */
const TERMINAL_STATUSES = ['committed', 'rolled_back', 'failed', 'aborted'] as const;
export const CHANGE_STATUSES = ['planned', 'approved', 'executing', ...TERMINAL_STATUSES] as const;

const MAX_DETAIL_LENGTH = 4000;
const DEFAULT_LIST_LIMIT = 50;
export const MAX_LIST_LIMIT = 500;

export type ChangeStatus = (typeof CHANGE_STATUSES)[number];
export type ChangeStepPhase = 'execute' | 'validate' | 'rollback';

/** One planned run of one playbook. Times are milliseconds since the epoch. */
export interface ChangeRecord {
  changeId: string;
  playbookId: string;
  playbookName: string;
  /** A JSON list of texts, for the reader: the run resolves its targets again. */
  targetsSnapshot?: string;
  status: ChangeStatus;
  createdAt: number;
  approvedAt?: number;
  approvedBy?: string;
  startedAt?: number;
  endedAt?: number;
  error?: string;
  /**
   * Written together with the end, so a change that is still executing has none.
   */
  runId?: string;
}

export interface ChangeStepRecord {
  id: number;
  changeId: string;
  target: string;
  stepIndex: number;
  stepName?: string;
  kind: string;
  phase: ChangeStepPhase;
  ok: boolean;
  detail?: string;
  at: number;
}

type NewChange = Pick<ChangeRecord, 'changeId' | 'playbookId' | 'playbookName' | 'targetsSnapshot'> & {
  createdAt?: number;
};

/**
 * Runs at each opening and leaves existing tables as they are, so a column added here would not
 * reach a file that already has the table.
 */
const SCHEMA = `
CREATE TABLE IF NOT EXISTS changes (
  change_id TEXT PRIMARY KEY,
  playbook_id TEXT NOT NULL,
  playbook_name TEXT NOT NULL,
  targets_snapshot TEXT,
  status TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  approved_at INTEGER,
  approved_by TEXT,
  started_at INTEGER,
  ended_at INTEGER,
  error TEXT,
  run_id TEXT
);
CREATE INDEX IF NOT EXISTS idx_changes_status ON changes (status);
CREATE INDEX IF NOT EXISTS idx_changes_created ON changes (created_at);

CREATE TABLE IF NOT EXISTS change_steps (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  change_id TEXT NOT NULL REFERENCES changes(change_id) ON DELETE CASCADE,
  target TEXT NOT NULL,
  step_index INTEGER NOT NULL,
  step_name TEXT,
  kind TEXT NOT NULL,
  phase TEXT NOT NULL,
  ok INTEGER NOT NULL,
  detail TEXT,
  at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_change_steps_change ON change_steps (change_id);

CREATE TABLE IF NOT EXISTS change_definitions (
  change_id TEXT PRIMARY KEY,
  definition_hash TEXT NOT NULL
);
`;

/**
 * The aliases match the members of ChangeRecord, so a row needs nothing but its nulls removed to
 * become one.
 */
const CHANGE_COLUMNS = `
  change_id AS changeId, playbook_id AS playbookId, playbook_name AS playbookName, targets_snapshot AS targetsSnapshot,
  status, created_at AS createdAt, approved_at AS approvedAt, approved_by AS approvedBy, started_at AS startedAt,
  ended_at AS endedAt, error, run_id AS runId`;

const STEP_COLUMNS = `
  id, change_id AS changeId, target, step_index AS stepIndex, step_name AS stepName, kind, phase, ok, detail, at`;

/**
 * The durable record of changes and of what their runs did. Each transition names the status that it requires, so of
 * two callers that race only one succeeds. Only opening can fail: a run never stops because its bookkeeping does.
 */
export class ChangeLedger {
  readonly #database: SqliteDatabase;
  /** What is still to be written: without its end, which a full disk may refuse, a change would count as aborted. */
  readonly #ends: SqliteParameters[] = [];

  constructor({ filePath }: { filePath: string }) {
    this.#database = openRequiredDatabase('change ledger', filePath, (database) => {
      database.pragma('journal_mode = WAL');
      database.exec(SCHEMA);
    });
  }

  /** An id that is known already keeps its record. */
  createChange({
    changeId,
    playbookId,
    playbookName,
    targetsSnapshot,
    createdAt = Date.now(),
  }: NewChange): void {
    this.#write(
      'createChange',
      `INSERT OR IGNORE INTO changes (change_id, playbook_id, playbook_name, targets_snapshot, status, created_at)
       VALUES (?, ?, ?, ?, 'planned', ?)`,
      [changeId, playbookId, playbookName, targetsSnapshot ?? null, createdAt],
    );
  }

  /**
   * Of two approvals the first changes one row and answers true; the second finds no planned row
   * and answers false. False also stands for an unknown id and for a write that failed.
   */
  approveChange(changeId: string, approvedBy?: string, at = Date.now()): boolean {
    const sql = `UPDATE changes SET status = 'approved', approved_at = ?, approved_by = ?
                 WHERE change_id = ? AND status = 'planned'`;
    return this.#write('approveChange', sql, [at, approvedBy ?? null, changeId]) > 0;
  }

  /** Keeps the hash of the definition that is about to be approved; once the change is, that stays as it is. */
  pinDefinition(changeId: string, definitionHash: string): boolean {
    // The SELECT yields a row just while the change is planned, so this has to come before
    // approveChange. Until then a second call replaces the hash of the first.
    const sql = `INSERT OR REPLACE INTO change_definitions (change_id, definition_hash)
                 SELECT change_id, ? FROM changes WHERE change_id = ? AND status = 'planned'`;
    return this.#write('pinDefinition', sql, [definitionHash, changeId]) > 0;
  }

  /**
   * Undefined means that no hash was pinned or that the read failed.
   */
  getPinnedDefinition(changeId: string): string | undefined {
    const sql = 'SELECT definition_hash AS hash FROM change_definitions WHERE change_id = ?';
    return this.#read<{ hash: string }>('getPinnedDefinition', sql, [changeId])[0]?.hash;
  }

  markExecuting(changeId: string, at = Date.now()): boolean {
    const sql = `UPDATE changes SET status = 'executing', started_at = ? WHERE change_id = ? AND status = 'approved'`;
    return this.#write('markExecuting', sql, [at, changeId]) > 0;
  }

  /** A terminal status is reached only from "executing", and never left. */
  finishChange(
    changeId: string,
    status: ChangeStatus,
    error?: string,
    runId?: string,
    at = Date.now(),
  ): void {
    if (TERMINAL_STATUSES.some((terminal) => terminal === status)) {
      // Queued before it is written, so a failure leaves it for the next try. The time is fixed
      // now, and a late write still tells when the change really ended. The order is that of the
      // placeholders in #writeEnds.
      this.#ends.push([status, at, error ?? null, runId ?? null, changeId]);
      this.#writeEnds();
    } else {
      // A status that is no end is written directly and is not retried. It can replace any open
      // status, but a change that has ended stays untouched.
      const sql = `UPDATE changes SET status = ? WHERE change_id = ? AND status IN ('planned', 'approved', 'executing')`;
      this.#write('finishChange', sql, [status, changeId]);
    }
  }

  recordStep(step: Omit<ChangeStepRecord, 'id' | 'at'> & { at?: number }): void {
    const { changeId, target, stepIndex, stepName = null, kind, phase, ok, at = Date.now() } = step;
    // A detail of 5000 characters keeps its first 4000, and an empty one is stored as null.
    const detail = step.detail?.slice(0, MAX_DETAIL_LENGTH) || null;
    this.#write(
      'recordStep',
      `INSERT INTO change_steps (change_id, target, step_index, step_name, kind, phase, ok, detail, at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [changeId, target, stepIndex, stepName, kind, phase, Number(ok), detail, at],
    );
  }

  getChange(changeId: string): { change: ChangeRecord; steps: ChangeStepRecord[] } | undefined {
    // An end that is still waiting is written first, so that the reader does not see a finished
    // change as executing.
    this.#writeEnds();
    return log.attempt('getChange', undefined, () => {
      const row = this.#database
        .prepare<ChangeRecord>(`SELECT ${CHANGE_COLUMNS} FROM changes WHERE change_id = ?`)
        .get(changeId);
      if (!row) return undefined;
      const steps = this.#database
        .prepare<StepRow>(`SELECT ${STEP_COLUMNS} FROM change_steps WHERE change_id = ? ORDER BY id`)
        .all(changeId);
      return { change: withoutNulls(row), steps: steps.map(stepRowToRecord) };
    });
  }

  /** Newest first. */
  listChanges(filter: { status?: string; playbookId?: string; limit?: number } = {}): ChangeRecord[] {
    this.#writeEnds();
    // Empty filters drop out: a status alone gives "status = ?", and no filter at all gives
    // "TRUE". The column names come from the two keys here, and the values are bound as
    // parameters.
    const wanted = Object.entries({ status: filter.status, playbook_id: filter.playbookId }).filter(
      ([, value]) => value,
    );
    const where = wanted.map(([column]) => `${column} = ?`).join(' AND ') || 'TRUE';
    // A limit of 2.9 becomes 2, 0 becomes 1 and 9999 becomes 500.
    const limit = clamp(Math.floor(filter.limit ?? DEFAULT_LIST_LIMIT), 1, MAX_LIST_LIMIT);
    const sql = `SELECT ${CHANGE_COLUMNS} FROM changes WHERE ${where} ORDER BY created_at DESC LIMIT ?`;
    return this.#read<ChangeRecord>('listChanges', sql, [...wanted.map(([, value]) => value!), limit]).map(
      withoutNulls,
    );
  }

  /** Closes the changes that an earlier process left executing, and answers their number. */
  markStaleChangesAborted(at = Date.now()): number {
    // Any executing change counts as stale, whoever started it, so this belongs before the process
    // runs a change of its own. An error that is already there is kept.
    const sql = `UPDATE changes SET status = 'aborted', ended_at = ?,
                 error = COALESCE(error, 'process exited before completion') WHERE status = 'executing'`;
    return this.#write('markStaleChangesAborted', sql, [at]);
  }

  close(): void {
    // The last chance for waiting ends, as the queue lives in memory and is gone with the process.
    this.#writeEnds();
    log.attempt('close', undefined, () => this.#database.close());
  }

  #writeEnds(): void {
    if (this.#ends.length === 0) return;
    log.attempt('finishChange', undefined, () => {
      const end = this.#database.prepare(
        `UPDATE changes SET status = ?, ended_at = ?, error = ?, run_id = ?
         WHERE change_id = ? AND status = 'executing'`,
      );
      // An end leaves the queue after its update has run. If the second of two throws, the first
      // is gone and the second stays for the next call. An update that matches no executing change
      // does not throw, so its end is dropped.
      for (; this.#ends[0]; this.#ends.shift()) end.run(...this.#ends[0]);
    });
  }

  /**
   * Answers the number of changed rows; 0 stands both for no matching row and for a failed write.
   */
  #write(operation: string, sql: string, parameters: SqliteParameters): number {
    return log.attempt(operation, 0, () => this.#database.prepare(sql).run(...parameters).changes);
  }

  /**
   * An empty list may mean that nothing matched or that the read failed.
   */
  #read<Row>(operation: string, sql: string, parameters: SqliteParameters): Row[] {
    return log.attempt(operation, [], () => this.#database.prepare<Row>(sql).all(...parameters));
  }
}

type StepRow = Omit<ChangeStepRecord, 'ok'> & { ok: number };

function stepRowToRecord(row: StepRow): ChangeStepRecord {
  // SQLite holds the flag as 0 or 1, so it is turned back into a boolean after the other members
  // are copied.
  return { ...withoutNulls(row), ok: row.ok === 1 };
}
