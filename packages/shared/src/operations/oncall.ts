export interface PageTarget {
  /** The name of a paging channel. */
  channel: string;
  /** The recipient at that channel: a chat id, a mail address, a handle. */
  id?: string;
}

export interface EscalationLevel {
  targets: PageTarget[];
  /** How long a page may stay unacknowledged at this level. */
  ackTimeoutMs: number;
}

export interface EscalationPolicy {
  id: string;
  name?: string;
  levels: EscalationLevel[];
  /** After the last level a page starts again at the first, instead of expiring. */
  repeat?: boolean;
}

export interface PageInput {
  incidentId: string;
  policyId: string;
  title: string;
  severity?: string;
}

/** A call for somebody to look at an incident. Times are milliseconds since the epoch. */
export interface OncallPage extends PageInput {
  id: string;
  /** From 0. */
  levelIndex: number;
  status: 'open' | 'acknowledged' | 'resolved' | 'expired';
  createdAt: number;
  levelEnteredAt: number;
  /** Moves to a next level, and restarts at the first. */
  escalations: number;
  acknowledgedBy?: string;
  acknowledgedAt?: number;
  resolvedAt?: number;
  /** The channels of its level that it did not go out by, each with the reason. */
  untold?: string[];
}

/** A destination of pages. */
export interface PagingChannel {
  name: string;
  /** Answers a status text, and fails when the destination did not take the page. */
  send(target: PageTarget, page: OncallPage, levelIndex: number): Promise<string>;
}
