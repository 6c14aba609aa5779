/*
 * Keeps incidents in memory, in a map whose insertion order serves as their age. A detection
 * either opens an incident or adds to the timeline of an unresolved one, and later calls change
 * its fields and then append an event that records the change. Status moves from open to mitigated
 * to resolved, or straight to resolved, and never back. The writing of the postmortem is left to a
 * separate function, which is given the incident as it stands.
 */
import type { SreIncident, SreIncidentStatus } from '@tovrel/shared/observability/observability.ts';
import { shortId } from '../../util/shortId.ts';
import { writePostmortem } from './writePostmortem.ts';

const DEFAULT_HISTORY_LIMIT = 500;
const DEFAULT_SEVERITY = 'sev3';

export interface IncidentDetection {
  title: string;
  source: string;
  severity?: string;
  affected?: string[];
  runbookPlaybookId?: string;
  detectText?: string;
}

/** The incidents that were detected, each with its timeline. A change answers whether it took place. */
export class IncidentLedger {
  readonly #now: () => number;
  readonly #historyLimit: number;
  readonly #incidents = new Map<string, SreIncident>();

  constructor(options: { now?: () => number; historyLimit?: number } = {}) {
    this.#now = options.now ?? Date.now;
    this.#historyLimit = options.historyLimit ?? DEFAULT_HISTORY_LIMIT;
  }

  /** Opens an incident, unless an unresolved one has that title and source: then its timeline grows. */
  create(detection: IncidentDetection): { incident: SreIncident; isNew: boolean } {
    const { title, source, runbookPlaybookId, detectText } = detection;
    // The oldest match wins. Title and source have to be equal to the letter, and a mitigated
    // incident matches as well as an open one.
    const known = this.list().find(
      (incident) => incident.status !== 'resolved' && incident.title === title && incident.source === source,
    );
    if (known) {
      // Only the text of a repeat is kept: its severity, affected list and runbook do not alter
      // the known incident.
      this.addEvent(known.id, 'detected', detectText ?? 'repeat detection');
      return { incident: known, isNew: false };
    }

    // Read once, so that the opening time and the first timeline entry are the same instant.
    const createdAt = this.#now();
    const incident: SreIncident = {
      id: shortId('inc'),
      title,
      severity: detection.severity ?? DEFAULT_SEVERITY,
      status: 'open',
      affected: detection.affected ?? [],
      source,
      ...(runbookPlaybookId && { runbookPlaybookId }),
      createdAt,
      timeline: [{ at: createdAt, kind: 'detected', text: detectText ?? title }],
    };
    // The map holds the very object that is returned, so a caller who keeps it sees later changes.
    // It must be stored before the trimming, which counts it.
    this.#incidents.set(incident.id, incident);
    this.#dropOldestResolved();
    return { incident, isNew: true };
  }

  get(id: string): SreIncident | undefined {
    return this.#incidents.get(id);
  }

  /** The oldest first. */
  list({ status }: { status?: SreIncidentStatus } = {}): SreIncident[] {
    // The array is new with each call, but the incidents in it are the stored ones.
    return [...this.#incidents.values()].filter((incident) => !status || incident.status === status);
  }

  addEvent(id: string, kind: string, text: string, actor?: string): boolean {
    const incident = this.get(id);
    // For an unknown id the whole call is skipped, clock included. An empty actor is left out of
    // the event.
    incident?.timeline.push({ at: this.#now(), kind, text, ...(actor && { actor }) });
    return incident !== undefined;
  }

  linkRunbook(id: string, playbookId: string): boolean {
    // A second link replaces the first in the incident, while the timeline keeps both.
    this.#change(id, { runbookPlaybookId: playbookId });
    return this.addEvent(id, 'action', `linked runbook ${playbookId}`);
  }

  setRca(id: string, rca: string, actor?: string): boolean {
    this.#change(id, { rca });
    return this.addEvent(id, 'rca', rca, actor);
  }

  addEvidence(id: string, evidence: string): boolean {
    return this.addEvent(id, 'evidence', evidence);
  }

  mitigate(id: string, actor?: string): boolean {
    // An unknown id gives undefined here, which is not 'open', so it is refused together with
    // mitigated and resolved incidents.
    if (this.get(id)?.status !== 'open') return false;
    this.#change(id, { status: 'mitigated', mitigatedAt: this.#now() });
    return this.addEvent(id, 'mitigated', 'incident mitigated', actor);
  }

  resolve(id: string, actor?: string): boolean {
    // An unknown id passes this check, but then nothing is changed and addEvent answers false.
    if (this.get(id)?.status === 'resolved') return false;
    this.#change(id, { status: 'resolved', resolvedAt: this.#now() });
    return this.addEvent(id, 'resolved', 'incident resolved', actor);
  }

  postmortem(id: string): string | undefined {
    const incident = this.get(id);
    return incident && writePostmortem(incident);
  }

  clear(): void {
    this.#incidents.clear();
  }

  #change(id: string, changes: Partial<SreIncident>): void {
    const incident = this.get(id);
    if (incident) Object.assign(incident, changes);
  }

  /** An unresolved incident is never dropped, and shields those that came after it. */
  #dropOldestResolved(): void {
    // Deleting the current entry while iterating a Map is allowed. With a limit of 2 and four
    // incidents of which the first two are resolved, two are deleted and the third turn returns.
    for (const { id, status } of this.#incidents.values()) {
      if (this.#incidents.size <= this.#historyLimit || status !== 'resolved') return;
      this.#incidents.delete(id);
    }
  }
}
