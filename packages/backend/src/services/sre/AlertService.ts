import type { Alert, AlertChannel, AlertGroup } from '@tovrel/shared/operations/alerts.ts';
import type { AlertSeverity } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { shortId } from '../../util/shortId.ts';
import { tryCompilePattern } from '../../util/text/userPatterns.ts';

const log = logger('alerts');

const DEFAULT_DEDUPE_MS = 300_000;
const DEFAULT_HISTORY = 200;
const SEV_ORDER: Record<AlertSeverity, number> = { info: 0, warning: 1, critical: 2 };

export interface AlertSilence {
  id: string;
  /** Silences the fingerprints that contain it. */
  matcher: string;
  until: number;
  /** Whether the matcher is tried as a regular expression as well. */
  regex?: boolean;
}

export interface AlertFireResult {
  group: AlertGroup;
  sent: boolean;
  /** Why not; "failed" when channels were tried and none took the group. */
  reason?: 'silenced' | 'deduped' | 'failed';
}

export interface AlertServiceOptions {
  /** Read afresh at every routing, so its owner may replace the contents. */
  channels?: readonly AlertChannel[];
  now?: () => number;
  /** How long a group stays quiet after it went out. */
  dedupeMs?: number;
  historyLimit?: number;
  /** Without it the host's log tells what did not go out, since nobody waits for an alert. */
  onLog?: (line: string) => void;
}

/** Groups alerts by fingerprint and sends to the channels each group that is neither silenced nor a repeat. */
export class AlertService {
  readonly #options: AlertServiceOptions;
  readonly #now: () => number;
  readonly #groups = new Map<string, AlertGroup>();
  readonly #silences = new Map<string, AlertSilence>();
  #history: string[] = [];

  constructor(options: AlertServiceOptions = {}) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** Never fails over a channel. */
  async fire(alert: Alert): Promise<AlertFireResult> {
    const group = this.#addToGroup(alert);
    if (group.silenced) {
      this.#log(`[alert] "${alert.title}" silenced (fingerprint ${alert.fingerprint})`);
      return { group, sent: false, reason: 'silenced' };
    }
    // Without its sign: a clock that is set back must not silence the group until it has caught up.
    const quietMs = Math.abs(this.#now() - (group._lastSentAt ?? -Infinity));
    if (quietMs < (this.#options.dedupeMs ?? DEFAULT_DEDUPE_MS))
      return { group, sent: false, reason: 'deduped' };
    if (!(await this.route(group))) return { group, sent: false, reason: 'failed' };
    group._lastSentAt = this.#now();
    return { group, sent: true };
  }

  /** Sends the group to each channel that wants its severity; false when all of those failed. */
  async route(group: AlertGroup): Promise<boolean> {
    const { channels = [], historyLimit = DEFAULT_HISTORY } = this.#options;
    // Negated, so that a word without a rank keeps no alert from a channel.
    const wanting = channels.filter(
      ({ minSeverity = 'info' }) => !(SEV_ORDER[group.severity] < SEV_ORDER[minSeverity]),
    );
    let wasTaken = false;
    const sendTo = async (channel: AlertChannel) => {
      try {
        await channel.send(group);
        wasTaken = true;
        this.#log(`[alert] routed "${group.title}" -> ${channel.name}`);
      } catch (error) {
        const reason = messageOf(error);
        if (this.#options.onLog) this.#log(`[alert] channel ${channel.name} failed: ${reason}`);
        else log.warn(`"${group.title}" did not go out by ${channel.name}: ${reason}`);
      }
    };
    // Side by side, so that a receiver that hangs holds up no other.
    await Promise.all(wanting.map(sendTo));
    const line = `${new Date(this.#now()).toISOString()} ${group.severity} ${group.title} (x${group.count})`;
    this.#history = [line, ...this.#history].slice(0, historyLimit);
    return wasTaken || wanting.length === 0;
  }

  silence(matcher: string, untilMs: number, options: { regex?: boolean } = {}): AlertSilence {
    const silence = { ...options, id: shortId('sil'), matcher, until: untilMs };
    this.#silences.set(silence.id, silence);
    return silence;
  }

  /** The active ones. */
  listSilences(): AlertSilence[] {
    const now = this.#now();
    return [...this.#silences.values()].filter(({ until }) => until > now);
  }

  removeSilence(id: string): boolean {
    return this.#silences.delete(id);
  }

  isSilenced({ fingerprint }: Alert): boolean {
    return this.listSilences().some(
      ({ matcher, regex }) =>
        fingerprint.includes(matcher) || (regex && tryCompilePattern(matcher)?.(fingerprint)),
    );
  }

  /** In the order of their first alert. */
  groups_(): AlertGroup[] {
    return [...this.#groups.values()];
  }

  /** One line a routing, the newest first. */
  history(): string[] {
    return [...this.#history];
  }

  /** Keeps the group quiet as if it had just gone out. */
  ack(fingerprint: string): boolean {
    const group = this.#groups.get(fingerprint);
    if (group) group._lastSentAt = this.#now();
    return group !== undefined;
  }

  clear(): void {
    this.#groups.clear();
    this.#silences.clear();
    this.#history = [];
  }

  #addToGroup(alert: Alert): AlertGroup {
    const { fingerprint, title, severity, at } = alert;
    const latest = { severity, lastAt: at, lastAlert: alert, silenced: this.isSilenced(alert) };
    const group = this.#groups.getOrInsert(fingerprint, {
      fingerprint,
      title,
      count: 0,
      firstAt: at,
      ...latest,
    });
    return Object.assign(group, latest, { count: group.count + 1 });
  }

  #log(line: string): void {
    try {
      this.#options.onLog?.(line);
    } catch {
      // A broken log must not keep an alert from the next channel, and there is nowhere to report it.
    }
  }
}
