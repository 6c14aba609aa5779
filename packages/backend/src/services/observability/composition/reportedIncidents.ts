/*
 * Turns the ops service's incidents into the dashboard's form at each call, naming affected tabs
 * by title, or by id when the tab is no longer displayed.
 */
import type { SreIncident, SreIncidentStatus } from '@tovrel/shared/observability/observability.ts';
import type { Surroundings } from './Surroundings.ts';

/** The incidents that people and the agent have opened, in the form of those that the watchdog detects. */
export function reportedIncidents(
  { opsService, terminalService }: Pick<Surroundings, 'opsService' | 'terminalService'>,
  status?: SreIncidentStatus,
): SreIncident[] {
  if (!opsService || status === 'mitigated') return [];
  const titles = new Map(terminalService.getDisplayTerminals().map(({ id, title }) => [id, title]));
  // The ops service says `closed` where callers say `resolved`; `open` and undefined pass
  // unchanged, and undefined sets no status to filter by.
  const incidents = opsService.listIncidents(status === 'resolved' ? 'closed' : status);
  return incidents.map(({ id, title, tabIds, openedAt, ...incident }) => ({
    id,
    title,
    severity: 'sev3',
    status: incident.status === 'open' ? 'open' : 'resolved',
    affected: tabIds.map((tabId) => titles.get(tabId) ?? tabId),
    source: 'reported',
    createdAt: openedAt,
    timeline: [],
  }));
}
