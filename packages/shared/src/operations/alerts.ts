import type { AlertSeverity } from '../settings/settings.ts';

/** One thing that somebody should hear of. */
export interface Alert {
  /** Alerts with the same one form a group; silences match it too. */
  fingerprint: string;
  title: string;
  severity: AlertSeverity;
  /** Who raised it. */
  source: string;
  detail?: string;
  labels?: Record<string, string>;
  at: number;
}

/** The alerts of one fingerprint. */
export interface AlertGroup {
  fingerprint: string;
  /** Of the first alert. */
  title: string;
  /** Of the latest alert. */
  severity: AlertSeverity;
  /** Silenced and repeated alerts count too. */
  count: number;
  firstAt: number;
  lastAt: number;
  lastAlert: Alert;
  /** Whether the latest alert was silenced. */
  silenced: boolean;
  /** When the group last went out or was acknowledged. */
  _lastSentAt?: number;
}

/** A destination of alerts. */
export interface AlertChannel {
  name: string;
  minSeverity?: AlertSeverity;
  /** Answers a status text, and fails when the destination did not take the group. */
  send(group: AlertGroup): Promise<string>;
}
