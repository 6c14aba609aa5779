/*
 * Defines the tables of the operations database, the shape of their rows and the mapping from rows
 * to the shared types. The store runs the schema on opening and passes what it selects through the
 * mappers, which rename columns, parse JSON lists and turn empty columns into undefined. A new
 * column therefore has to be added to the schema, the row type and the mapper alike.
 */
import type {
  CommandApproval,
  JumpHop,
  JumpPath,
  OpsIncident,
} from '@tovrel/shared/operations/operations.ts';
import { present } from '../../util/present.ts';

/**
 * An existing table is left as it is, so a column added here does not reach a database file that
 * already has the table. The inserts rely on the defaults for status, state and the approvals
 * list.
 */
export const OPS_SCHEMA = `
CREATE TABLE IF NOT EXISTS incidents (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'open',
  session_id TEXT,
  tab_ids TEXT NOT NULL DEFAULT '[]',
  recording_id TEXT,
  run_id TEXT,
  notes TEXT,
  opened_at INTEGER NOT NULL,
  closed_at INTEGER
);

CREATE TABLE IF NOT EXISTS jump_paths (
  name TEXT PRIMARY KEY,
  hops TEXT NOT NULL DEFAULT '[]',
  break_glass_until INTEGER,
  created_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS snapshots (
  connection TEXT NOT NULL,
  command TEXT NOT NULL,
  output TEXT NOT NULL,
  at INTEGER NOT NULL,
  PRIMARY KEY (connection, command)
);

CREATE TABLE IF NOT EXISTS approvals (
  id TEXT PRIMARY KEY,
  command TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'pending',
  two_person INTEGER NOT NULL DEFAULT 0,
  requested_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL,
  decided_by TEXT,
  decided_at INTEGER,
  approvals TEXT NOT NULL DEFAULT '[]'
);
`;

export interface IncidentRow {
  id: string;
  title: string;
  status: string;
  session_id: string | null;
  tab_ids: string;
  recording_id: string | null;
  run_id: string | null;
  notes: string | null;
  opened_at: number;
  closed_at: number | null;
}

export interface JumpPathRow {
  name: string;
  hops: string;
  break_glass_until: number | null;
  created_at: number;
}

export interface ApprovalRow {
  id: string;
  command: string;
  state: CommandApproval['state'];
  two_person: number;
  requested_at: number;
  expires_at: number;
  decided_by: string | null;
  decided_at: number | null;
  approvals: string;
}

/**
 * Any status other than "closed" reads as open, and list entries become strings whatever the JSON
 * held.
 */
export function toIncident(row: IncidentRow): OpsIncident {
  return present({
    id: row.id,
    title: row.title,
    status: row.status === 'closed' ? ('closed' as const) : ('open' as const),
    sessionId: row.session_id || undefined,
    tabIds: parseList(row.tab_ids).map(String),
    recordingId: row.recording_id || undefined,
    runId: row.run_id || undefined,
    notes: row.notes || undefined,
    openedAt: row.opened_at,
    closedAt: row.closed_at || undefined,
  });
}

/**
 * The hops are cast, not checked: parseList makes sure of an array, but not of what is in it.
 */
export function toJumpPath(row: JumpPathRow): JumpPath {
  return present({
    name: row.name,
    hops: parseList(row.hops) as JumpHop[],
    breakGlassUntil: row.break_glass_until || undefined,
    createdAt: row.created_at,
  });
}

/**
 * SQLite holds the flag as a number, so 1 becomes true. The approvers are left out here and are
 * read through the store's approvers method.
 */
export function toApproval(row: ApprovalRow): CommandApproval {
  return present({
    id: row.id,
    command: row.command,
    state: row.state,
    twoPerson: row.two_person === 1,
    requestedAt: row.requested_at,
    expiresAt: row.expires_at,
    decidedBy: row.decided_by || undefined,
    decidedAt: row.decided_at || undefined,
  });
}

/** A damaged column reads as an empty list, so that it does not hide its record. */
export function parseList(json: string): unknown[] {
  try {
    const list: unknown = JSON.parse(json);
    // Valid JSON of another kind, such as {} or null, gives an empty list too.
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
