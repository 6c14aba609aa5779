/*
 * Explains the state of resource monitoring by reading the monitor and the list of tabs at the
 * moment of the call. A report takes the facts of each tab, derives one diagnosis from them and
 * gathers those that are not ok, together with the troubles that concern no single tab. The
 * summary is the same report as text. Nothing is kept between calls.
 */
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';

/** The monitor's longest polling interval. */
const STALE_AFTER_MS = 30_000;

export interface MonitorStatusEntry {
  terminalId: string;
  connected: boolean;
  platform: string;
  hasSession: boolean;
  inFlight: boolean;
  /** 0 before the first collection. */
  lastCollectAt: number;
  /** -1 before the first collection. */
  lastCollectAgoMs: number;
  diagnosis: string;
}

export interface MonitorStatusReport {
  publisherWired: boolean;
  terminalCount: number;
  entries: MonitorStatusEntry[];
  issues: string[];
}

/**
 * The part of the monitor that is read here. No session means that nothing samples the terminal,
 * and a session without lastCollectAt has not finished a collection.
 */
export interface InspectedMonitor {
  readonly publisher: unknown;
  getSessionForTerminal(terminalId: string): { inFlight: boolean; lastCollectAt?: number } | undefined;
}

export interface InspectedTabs {
  getDisplayTerminals(): TerminalRecord[];
}

/** Tells for every tab why its resource statistics do or do not show. It only reads. */
export class MonitorStatusService {
  readonly #monitor: InspectedMonitor;
  readonly #tabs: InspectedTabs;
  readonly #now: () => number;

  constructor(monitor: InspectedMonitor, tabs: InspectedTabs, now = Date.now) {
    this.#monitor = monitor;
    this.#tabs = tabs;
    this.#now = now;
  }

  report(): MonitorStatusReport {
    const publisherWired = Boolean(this.#monitor.publisher);
    // Read once, so that the ages of all entries are measured from the same instant.
    const now = this.#now();
    const entries = this.#tabs.getDisplayTerminals().map((tab) => this.#entryOf(tab, now));
    const issues = entries
      .filter(({ diagnosis }) => diagnosis !== 'ok')
      .map(({ terminalId, diagnosis }) => `${terminalId}: ${diagnosis}`);
    // Put in front, since it concerns the monitor as a whole and not one tab.
    if (!publisherWired) issues.unshift('publisher_not_wired — createObservability may not have been called');
    // Without tabs there are no diagnoses, and an empty list of issues would read as all being
    // well.
    if (entries.length === 0) issues.push('no_terminals — no terminals connected');
    return { publisherWired, terminalCount: entries.length, entries, issues };
  }

  summary(): string {
    const { publisherWired, terminalCount, issues } = this.report();
    return [
      `publisher=${publisherWired ? 'wired' : 'NOT WIRED'}`,
      `terminals=${terminalCount}`,
      issues.length > 0 ? `issues=${issues.length}:` : 'all terminals collecting normally',
      ...issues.map((issue) => `  - ${issue}`),
    ].join('\n');
  }

  #entryOf(tab: TerminalRecord, now: number): MonitorStatusEntry {
    // Several tabs may be given the same session, and then they share its times.
    const session = this.#monitor.getSessionForTerminal(tab.id);
    const lastCollectAt = session?.lastCollectAt ?? 0;
    const facts = {
      terminalId: tab.id,
      connected: tab.runtimeState === 'ready',
      platform: tab.remoteOs || tab.type || 'unknown',
      hasSession: session !== undefined,
      inFlight: session?.inFlight ?? false,
      lastCollectAt,
      lastCollectAgoMs: lastCollectAt > 0 ? now - lastCollectAt : -1,
    };
    return { ...facts, diagnosis: diagnose(facts) };
  }
}

/**
 * The first cause that applies is the answer, so the order matters: a tab that is not connected is
 * reported as such whether or not it has a session, and a running collection comes before the age
 * of the last one.
 */
function diagnose(entry: Omit<MonitorStatusEntry, 'diagnosis'>): string {
  if (!entry.connected) return 'terminal_not_connected';
  if (!entry.hasSession) return 'no_monitor_session';
  if (entry.inFlight) return 'collection_stuck_in_flight';
  // Has to come before the age check, because the age is -1 here and would pass as ok.
  if (entry.lastCollectAt === 0) return 'never_collected';
  if (entry.lastCollectAgoMs <= STALE_AFTER_MS) return 'ok';
  // The age is rounded to whole seconds, so 44,600 ms reads as 45s.
  return `stale_collection (${Math.round(entry.lastCollectAgoMs / 1000)}s ago)`;
}
