import type { SreIncident } from '@tovrel/shared/observability/observability.ts';

const iso = (at: number) => new Date(at).toISOString();

/** The incident's story in Markdown. */
export function writePostmortem(incident: SreIncident): string {
  const { title, severity, status, source, affected, createdAt, runbookPlaybookId } = incident;
  const milestone = (label: string, at: number | undefined) => {
    if (at === undefined) return [];
    const duration = createdAt && at ? `${Math.round((at - createdAt) / 1000)}s` : '—';
    return [`**${label}:** ${iso(at)} (after ${duration})`];
  };
  return [
    `# Postmortem: ${title}`,
    `**Severity:** ${severity}  **Status:** ${status}  **Source:** ${source}`,
    `**Affected:** ${affected.join(', ') || '—'}`,
    `**Opened:** ${iso(createdAt)}`,
    ...milestone('Mitigated', incident.mitigatedAt),
    ...milestone('Resolved', incident.resolvedAt),
    '## Root cause',
    incident.rca || 'Not yet determined.',
    '## Timeline',
    ...incident.timeline.map(
      ({ at, kind, text, actor }) => `- ${iso(at)} [${kind}] ${text}${actor ? ` (${actor})` : ''}`,
    ),
    ...(runbookPlaybookId ? ['## Runbook', `Linked playbook: ${runbookPlaybookId}`] : []),
  ].join('\n');
}
