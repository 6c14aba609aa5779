import { MONITOR_SNAPSHOT, type ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import type { MonitoredTerminals } from './MonitoredTerminals.ts';
import type { MonitorSession } from './MonitorSession.ts';
import { ensureSourceTerminal } from './sourceTerminal.ts';
import { takeSnapshot } from './takeSnapshot.ts';

const DEFAULT_POLL_INTERVAL_MS = 2000;
const MIN_POLL_INTERVAL_MS = 500;
const MAX_POLL_INTERVAL_MS = 30_000;
const DEFAULT_OWNER_ID = 'default';

/** Receives every sample; it never hands one on to another publisher. */
export type MonitorPublisher = (channel: string, snapshot: Readonly<ResourceMonitorSnapshot>) => void;

/**
 * Samples the machines behind terminal tabs. Tabs that reach one machine share one session: one command a sample,
 * and a copy of the sample for each tab. Nothing here fails; what went wrong stands in the samples.
 */
export class ResourceMonitorService {
  readonly #terminals: MonitoredTerminals;
  /** By machine, never by tab. */
  readonly #sessions = new Map<string, MonitorSession>();
  /** The machine of every tab that receives samples. */
  readonly #sourceKeyByTerminalId = new Map<string, string>();
  readonly #publishers = new Set<MonitorPublisher>();

  constructor(terminals: MonitoredTerminals) {
    this.#terminals = terminals;
  }

  /** The publisher that was registered first. */
  get publisher(): MonitorPublisher | null {
    return this.#publishers.values().next().value ?? null;
  }

  /** Adds a publisher; those before it stay. */
  setPublisher(publisher: MonitorPublisher): void {
    this.#publishers.add(publisher);
  }

  /**
   * Sends the tab the samples of its machine until every owner has stopped them. A machine that is sampled already
   * keeps its interval.
   */
  start(terminalId: string, ownerId?: string, intervalMs?: number): void {
    const id = terminalId.trim();
    if (!id) return;
    const sourceKey = this.resolveSourceKey(id);
    const running = this.#sessions.get(sourceKey);
    const session = running ?? this.#createSession(sourceKey, id, intervalMs);
    const owners = session.ownerIdsByTerminalId.get(id) ?? new Set();
    session.ownerIdsByTerminalId.set(id, owners.add(normalizeOwnerId(ownerId)));
    this.#sourceKeyByTerminalId.set(id, sourceKey);
    if (running) ensureSourceTerminal(this.#terminals, running, id);
    else void this.#collectAndPublish(session);
  }

  stop(terminalId: string, ownerId?: string): void {
    const id = terminalId.trim();
    const session = this.getSessionForTerminal(id);
    const owners = session?.ownerIdsByTerminalId.get(id);
    if (!session || !owners?.delete(normalizeOwnerId(ownerId)) || owners.size > 0) return;
    session.ownerIdsByTerminalId.delete(id);
    this.#sourceKeyByTerminalId.delete(id);
    if (session.ownerIdsByTerminalId.size > 0) {
      ensureSourceTerminal(this.#terminals, session);
      return;
    }
    clearInterval(session.timer);
    this.#sessions.delete(session.sourceKey);
  }

  stopAll(): void {
    for (const { timer } of this.#sessions.values()) clearInterval(timer);
    this.#sessions.clear();
    this.#sourceKeyByTerminalId.clear();
  }

  /** Whether the tab receives samples. */
  isMonitoring(terminalId: string): boolean {
    return this.#sourceKeyByTerminalId.has(terminalId.trim());
  }

  /** Takes one sample now and publishes nothing. */
  collectSnapshot(terminalId: string): Promise<ResourceMonitorSnapshot> {
    const id = terminalId.trim();
    return this.#collect(id, this.getSessionForTerminal(id));
  }

  /** The session of the tab's machine, whether or not the tab itself takes part. */
  getSessionForTerminal(terminalId: string): MonitorSession | undefined {
    return this.#sessions.get(this.resolveSourceKey(terminalId.trim()));
  }

  /** The identity under which the tab's machine is sampled. */
  resolveSourceKey(terminalId: string): string {
    return (
      this.#sourceKeyByTerminalId.get(terminalId) ??
      this.getMonitorIdentity(terminalId) ??
      `terminal://${terminalId}`
    );
  }

  /** Tabs with equal identities reach one machine; a tab that cannot be sampled has none. */
  getMonitorIdentity(terminalId: string): string | undefined {
    try {
      return this.#terminals.getMonitorIdentity(terminalId) ?? undefined;
    } catch {
      // The tab has been closed.
      return undefined;
    }
  }

  /** A publisher that fails keeps the others from nothing. */
  emitSnapshot(channel: string, snapshot: ResourceMonitorSnapshot): void {
    for (const publish of this.#publishers) {
      try {
        publish(channel, snapshot);
      } catch {
        // Samples come every few seconds, so a log line for each would bury the log.
      }
    }
  }

  #createSession(sourceKey: string, sourceTerminalId: string, intervalMs?: number): MonitorSession {
    const interval = clampInterval(intervalMs);
    const session: MonitorSession = {
      sourceKey,
      sourceTerminalId,
      intervalMs: interval,
      ownerIdsByTerminalId: new Map(),
      inFlight: false,
      timer: setInterval(() => void this.#collectAndPublish(session), interval),
    };
    this.#sessions.set(sourceKey, session);
    return session;
  }

  /** A machine that answers slower than it is asked is asked less often. */
  async #collectAndPublish(session: MonitorSession): Promise<void> {
    if (session.inFlight) return;
    session.inFlight = true;
    try {
      const snapshot = await this.#collect(session.sourceTerminalId, session);
      session.lastCollectAt = Date.now();
      // A tab may have been closed meanwhile.
      for (const terminalId of session.ownerIdsByTerminalId.keys()) {
        this.emitSnapshot(MONITOR_SNAPSHOT, { ...snapshot, terminalId });
      }
    } finally {
      session.inFlight = false;
    }
  }

  async #collect(terminalId: string, session: MonitorSession | undefined): Promise<ResourceMonitorSnapshot> {
    if (session) ensureSourceTerminal(this.#terminals, session, terminalId);
    const terminal = this.#terminals.getTerminalById(session?.sourceTerminalId ?? terminalId);
    const startedAt = Date.now();
    if (!terminal) return { timestamp: startedAt, terminalId, error: 'Terminal not found' };
    const request = { terminals: this.#terminals, terminalId: terminal.id, startedAt, session };
    return { terminalId, ...(await takeSnapshot(request, terminal)) };
  }
}

function normalizeOwnerId(ownerId = ''): string {
  return ownerId.trim() || DEFAULT_OWNER_ID;
}

function clampInterval(intervalMs = DEFAULT_POLL_INTERVAL_MS): number {
  const interval = Number.isNaN(intervalMs) ? DEFAULT_POLL_INTERVAL_MS : intervalMs;
  return clamp(interval, MIN_POLL_INTERVAL_MS, MAX_POLL_INTERVAL_MS);
}
