/*
 * Keeps incidents, jump paths, output baselines and command approvals in one SQLite file. Values
 * go into the statements as bound parameters, and rows come back through the mappers of opsRows.
 * An approval starts pending and ends approved, denied or expired; expiry is written by a sweep,
 * which decide runs before it looks at the state. Times are milliseconds since the epoch, and
 * several methods accept the current time as a last argument, so that one call works with one
 * instant.
 */
import type {
  ApprovalDecision,
  CommandApproval,
  JumpHop,
  JumpPath,
  JumpPathCheck,
  OpsIncident,
  OutputDiff,
  OutputSnapshot,
} from '@tovrel/shared/operations/operations.ts';
import { createRecordId } from '../../util/createRecordId.ts';
import { openSqliteDatabase, type SqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { withoutNulls } from '../../util/withoutNulls.ts';
import {
  type ApprovalRow,
  type IncidentRow,
  type JumpPathRow,
  OPS_SCHEMA,
  parseList,
  toApproval,
  toIncident,
  toJumpPath,
} from './opsRows.ts';

export const OPS_DB_FILE = 'korvash-ops.sqlite';

/** The last time that a date can hold; one record beyond it would make every listing fail. */
const END_OF_TIME_MS = 8.64e15;
const ID_RANDOM_LENGTH = 4;

export type IncidentParts = Partial<
  Pick<OpsIncident, 'sessionId' | 'tabIds' | 'recordingId' | 'runId' | 'notes'>
>;

/** Incidents, jump paths, output baselines and approvals. Nothing is ever deleted, and failures are the caller's. */
export class OpsStore {
  readonly #database: SqliteDatabase;

  constructor({ filePath }: { filePath: string }) {
    this.#database = openSqliteDatabase(filePath);
    // With a write-ahead log, readers can go on while another connection writes.
    this.#database.pragma('journal_mode = WAL');
    // Runs on every opening, before any statement is prepared, since the methods expect the tables
    // to exist.
    this.#database.exec(OPS_SCHEMA);
  }

  openIncident(title: string, parts: IncidentParts = {}): OpsIncident {
    const { sessionId = null, tabIds = [], recordingId = null, runId = null, notes = null } = parts;
    const now = Date.now();
    const id = createRecordId('inc', ID_RANDOM_LENGTH);
    // Status is left out, so the schema's default makes the incident open.
    this.#database
      .prepare(
        `INSERT INTO incidents (id, title, session_id, tab_ids, recording_id, run_id, notes, opened_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, title, sessionId, JSON.stringify(tabIds), recordingId, runId, notes, now);
    return this.getIncident(id)!;
  }

  getIncident(id: string): OpsIncident | undefined {
    const row = this.#database.prepare<IncidentRow>('SELECT * FROM incidents WHERE id = ?').get(id);
    return row && toIncident(row);
  }

  listIncidents(status?: string): OpsIncident[] {
    return this.#listNewestFirst<IncidentRow>('incidents', 'opened_at', 'status', status).map(toIncident);
  }

  /** Without notes the incident keeps those that it has. */
  closeIncident(id: string, notes?: string): OpsIncident | undefined {
    // An unknown id changes no row and the read below gives undefined. Closing a closed incident
    // again moves its closing time.
    this.#database
      .prepare(
        `UPDATE incidents SET status = 'closed', closed_at = ?, notes = COALESCE(?, notes) WHERE id = ?`,
      )
      .run(Date.now(), notes ?? null, id);
    return this.getIncident(id);
  }

  /** A path that exists gets the new hops and keeps its window. */
  defineJumpPath(name: string, hops: JumpHop[]): JumpPath {
    const createdAt = Date.now();
    this.#database
      .prepare(
        `INSERT INTO jump_paths (name, hops, created_at) VALUES (?, ?, ?)
         ON CONFLICT (name) DO UPDATE SET hops = excluded.hops`,
      )
      .run(name, JSON.stringify(hops), createdAt);
    return { name, hops, createdAt };
  }

  listJumpPaths(): JumpPath[] {
    return this.#database
      .prepare<JumpPathRow>('SELECT * FROM jump_paths ORDER BY name')
      .all()
      .map(toJumpPath);
  }

  /** Replaces any earlier window, also by a shorter one. */
  grantBreakGlass(name: string, ttlMs: number): JumpPath | undefined {
    // The end is counted from now, not from the end of an earlier window. An unknown name matches
    // no row, so nothing is created and the caller gets undefined.
    this.#database
      .prepare('UPDATE jump_paths SET break_glass_until = ? WHERE name = ?')
      .run(endOfLife(Date.now(), ttlMs), name);
    return this.#getJumpPath(name);
  }

  pathAllowed(name: string, now = Date.now()): JumpPathCheck {
    const breakGlassUntil = this.#getJumpPath(name)?.breakGlassUntil;
    // An unknown path and one that never had a window look alike here: refused, with no expired
    // flag.
    if (breakGlassUntil === undefined) return { allowed: false };
    // The end itself is outside the window: with an end of 1000, a check at 999 is allowed and one
    // at 1000 answers expired.
    const allowed = breakGlassUntil > now;
    return { allowed, breakGlassUntil, expired: !allowed };
  }

  rememberOutput(connection: string, command: string, output: string, at = Date.now()): OutputSnapshot {
    // Connection and command form the primary key, so this replaces the earlier output and only
    // the latest is kept for each pair.
    this.#database
      .prepare('INSERT OR REPLACE INTO snapshots (connection, command, output, at) VALUES (?, ?, ?, ?)')
      .run(connection, command, output, at);
    return { connection, command, output, at };
  }

  lastSnapshot(connection: string, command: string): OutputSnapshot | undefined {
    const row = this.#database
      .prepare<OutputSnapshot>('SELECT * FROM snapshots WHERE connection = ? AND command = ?')
      .get(connection, command);
    return row && withoutNulls(row);
  }

  listSnapshots(connection?: string): OutputSnapshot[] {
    return this.#listNewestFirst<OutputSnapshot>('snapshots', 'at', 'connection', connection).map(
      withoutNulls,
    );
  }

  /** Compares exactly, and makes the new output the baseline either way. */
  diffAndRemember(connection: string, command: string, current: string): OutputDiff {
    // Must be read before the next line overwrites it, or every comparison would find the output
    // equal to itself.
    const previous = this.lastSnapshot(connection, command)?.output ?? null;
    this.rememberOutput(connection, command, current);
    // A first output has no baseline and counts as unchanged; previous being null tells this case
    // from a true match.
    return { previous, current, changed: previous !== null && previous !== current };
  }

  requestApproval(command: string, ttlMs: number, twoPerson = false, now = Date.now()): CommandApproval {
    const id = createRecordId('ap', ID_RANDOM_LENGTH);
    this.#database
      .prepare(
        'INSERT INTO approvals (id, command, two_person, requested_at, expires_at) VALUES (?, ?, ?, ?, ?)',
      )
      .run(id, command, Number(twoPerson), now, endOfLife(now, ttlMs));
    return this.getApproval(id)!;
  }

  /** As stored: only a sweep makes an approval expire. */
  getApproval(id: string): CommandApproval | undefined {
    const row = this.#approvalRow(id);
    return row && toApproval(row);
  }

  listApprovals(state?: string): CommandApproval[] {
    return this.#listNewestFirst<ApprovalRow>('approvals', 'requested_at', 'state', state).map(toApproval);
  }

  approvers(id: string): string[] {
    return parseList(this.#approvalRow(id)?.approvals ?? '[]').map(String);
  }

  /** Answers how many approvals have expired by it. */
  sweepExpired(now = Date.now()): number {
    // Touches pending rows only, so a decided approval never turns expired. The bound is
    // inclusive: one that expires at 1000 is swept at 1000.
    return this.#database
      .prepare(`UPDATE approvals SET state = 'expired' WHERE state = 'pending' AND expires_at <= ?`)
      .run(now).changes;
  }

  /**
   * Answers ok only when this vote completes the approval. A denial, a repeated vote and the first
   * of two approvals give ok false with a reason, while an unknown id throws.
   */
  decide(id: string, who: string, approve: boolean, now = Date.now()): ApprovalDecision {
    // Sweeping with the same now that the vote is stored with keeps a lapsed approval from being
    // decided as still pending.
    this.sweepExpired(now);
    const approval = this.getApproval(id);
    if (!approval) throw new Error(`unknown approval ${id}`);
    if (approval.state === 'expired') return { ok: false, approval, reason: 'expired' };
    if (approval.state !== 'pending') return { ok: false, approval, reason: `already ${approval.state}` };

    // Every stored vote sets who and when, also a first approval that leaves the state pending, so
    // decidedBy alone does not mean that a decision was reached.
    const store = (state: CommandApproval['state'], approvers: string[]) => {
      this.#database
        .prepare('UPDATE approvals SET state = ?, approvals = ?, decided_by = ?, decided_at = ? WHERE id = ?')
        .run(state, JSON.stringify(approvers), who, now, id);
      return { ...approval, state, decidedBy: who, decidedAt: now };
    };
    const earlier = this.approvers(id);
    // One denial settles it, even after a first approval. The earlier approvers stay in the list,
    // and the one who denies is recorded only as decidedBy.
    if (!approve) return { ok: false, approval: store('denied', earlier), reason: 'denied' };
    // A repeated vote stores nothing, so one name cannot fill both places.
    if (earlier.includes(who)) {
      return {
        ok: false,
        approval,
        reason: `approver "${who}" already approved — a second person is required`,
      };
    }
    const approvers = [...earlier, who];
    // With two persons required and nobody before, 2 - 1 leaves 1 missing and the approval stays
    // pending; the second name gives 2 - 2 = 0 and approves it.
    const missing = (approval.twoPerson ? 2 : 1) - approvers.length;
    if (missing <= 0) return { ok: true, approval: store('approved', approvers) };
    return { ok: false, approval: store('pending', approvers), reason: `need ${missing} more approver(s)` };
  }

  close(): void {
    this.#database.close();
  }

  #getJumpPath(name: string): JumpPath | undefined {
    const row = this.#database.prepare<JumpPathRow>('SELECT * FROM jump_paths WHERE name = ?').get(name);
    return row && toJumpPath(row);
  }

  #approvalRow(id: string): ApprovalRow | undefined {
    return this.#database.prepare<ApprovalRow>('SELECT * FROM approvals WHERE id = ?').get(id);
  }

  /**
   * Names of tables and columns cannot be bound, so they are put into the text; the callers here
   * pass literals. Without a wanted value all rows pass. The rowid puts the later insert first
   * when two rows share a millisecond.
   */
  #listNewestFirst<Row>(table: string, timeColumn: string, filterColumn: string, wanted = ''): Row[] {
    return this.#database
      .prepare<Row>(
        `SELECT * FROM ${table} WHERE :wanted IN ('', ${filterColumn}) ORDER BY ${timeColumn} DESC, rowid DESC`,
      )
      .all({ wanted });
  }
}

/**
 * A negative lifetime counts as 0 and so ends at once, fractions are rounded (1000 with 2.6 gives
 * 1003), and an infinite one stops at the last valid date.
 */
function endOfLife(now: number, ttlMs: number): number {
  return Math.min(END_OF_TIME_MS, now + Math.round(Math.max(0, ttlMs)));
}
