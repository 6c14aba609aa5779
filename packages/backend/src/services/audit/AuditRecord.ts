export interface AuditEvent {
  kind: string;
  actor: string;
  target: string;
  /** One line for people. */
  summary: string;
  detail?: Record<string, unknown>;
  /** Milliseconds since the epoch; now, when absent. */
  at?: number;
}

/** One link of the audit trail. */
export interface AuditRecord extends AuditEvent {
  id: string;
  at: number;
  /** From 1, without gaps. */
  seq: number;
  hash: string;
  prevHash: string;
}

export interface Verification {
  valid: boolean;
  /** The `seq` of the first record that fails the chain check. */
  brokenAt?: number;
  detail?: string;
}
