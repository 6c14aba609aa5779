/** Ties together what belongs to one incident. All times in this file are milliseconds since the epoch. */
export interface OpsIncident {
  id: string;
  title: string;
  status: 'open' | 'closed';
  /** The chat session. */
  sessionId?: string;
  tabIds: string[];
  recordingId?: string;
  /** An agent run. */
  runId?: string;
  notes?: string;
  openedAt: number;
  closedAt?: number;
}

export interface JumpHop {
  host: string;
  user?: string;
  port?: number;
}

/** The way to a machine, which is its last hop; usable only inside a break-glass window. */
export interface JumpPath {
  name: string;
  hops: JumpHop[];
  breakGlassUntil?: number;
  createdAt: number;
}

export interface JumpPathCheck {
  allowed: boolean;
  /** Absent for a path that never had a window, as is `expired`. */
  breakGlassUntil?: number;
  expired?: boolean;
}

/** The last output of one command on one connection. */
export interface OutputSnapshot {
  connection: string;
  command: string;
  output: string;
  at: number;
}

export interface OutputDiff {
  previous: string | null;
  current: string;
  changed: boolean;
}

export const APPROVAL_STATES = ['pending', 'approved', 'denied', 'expired'] as const;
export const DEFAULT_APPROVAL_TTL_SECONDS = 900;
export const DEFAULT_BREAK_GLASS_TTL_SECONDS = 3600;

/** A command that waits for people's decision. It is a record: nothing that runs commands consults it. */
export interface CommandApproval {
  id: string;
  command: string;
  state: (typeof APPROVAL_STATES)[number];
  twoPerson: boolean;
  requestedAt: number;
  expiresAt: number;
  /** Who spoke last, also while a second approver is missing. */
  decidedBy?: string;
  decidedAt?: number;
}

export interface ApprovalDecision {
  /** Whether this very decision approved the command. */
  ok: boolean;
  approval: CommandApproval;
  reason?: string;
}

/** The operators who share a chat session. */
export interface CollabRoom {
  sessionId: string;
  /** In the order in which they joined. */
  operators: string[];
  /** Who has the conn. */
  holder: string | null;
}
