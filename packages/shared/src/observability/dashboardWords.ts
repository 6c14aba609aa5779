// What both dashboards say alike. The browser's page carries the text of these functions, so each stands alone.
import type { DashboardFleet, DashboardWork, WorkItem } from './dashboard.ts';

/** What people call the machine. */
export function nameOfHost({ hostNames }: Partial<DashboardFleet>, host: string): string {
  return hostNames?.[host] ?? host;
}

/** From here on a meter is red. */
export function isNearlyFull(percent: number): boolean {
  return percent >= 90;
}

/** The lists of work that hold anything, in the order in which they are shown. */
export function listWork(work: Partial<DashboardWork> = {}): { heading: string; items: WorkItem[] }[] {
  const lists: Record<keyof DashboardWork, string> = {
    playbooks: 'Playbooks',
    triggers: 'Triggers',
    scheduledTasks: 'Scheduled tasks',
    agentRuns: 'Agent runs',
  };
  return Object.entries(lists)
    .map(([name, heading]) => ({ heading, items: work[name as keyof DashboardWork] ?? [] }))
    .filter(({ items }) => items.length > 0);
}

export function noWorkText(): string {
  return 'No playbook runs, trigger fires, scheduled tasks, or agent runs yet.';
}

/** How long a disk takes to fill, in the largest fitting unit. */
export function timeToFull(days: number | undefined, dayUnit = 'd'): string {
  if (days === undefined) return '—';
  if (days >= 1) return `${days.toFixed(1)}${dayUnit}`;
  const minutes = Math.round(days * 24 * 60);
  return minutes < 60 ? `${minutes} min` : `${Math.round(minutes / 60)} h`;
}

/** How long ago that was, in the largest fitting unit; empty for a time that is not known. */
export function timeSince(at: string | number | undefined, now: number): string {
  const minutes = Math.floor((now - new Date(at ?? '').getTime()) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  return minutes < 48 * 60
    ? `${Math.floor(minutes / 60)} h ago`
    : `${Math.floor(minutes / 60 / 24)} days ago`;
}
