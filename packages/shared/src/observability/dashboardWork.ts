import type { AgentRunStatus } from '../chat/agentRuns.ts';
import type { DashboardAction, DashboardExtras, DashboardWork } from './dashboard.ts';

export const WORK_LIMIT = 8;

const RUN_NAME_LENGTH = 60;
const RUN_OUTCOMES: Record<AgentRunStatus, boolean | null> = {
  running: null,
  completed: true,
  failed: false,
  aborted: false,
};

/** What has run lately, the latest first in each list. */
export function collectWork(extras: DashboardExtras = {}): DashboardWork {
  const { playbooks = [], triggers = [], scheduledTasks = [], agentRuns = [] } = extras;
  const hasRun = ({ lastRunAt }: { lastRunAt?: string }) => Boolean(lastRunAt);
  const fired = triggers.filter(({ lastFiredAt, fireCount = 0 }) => lastFiredAt || fireCount > 0);
  return {
    playbooks: latest(playbooks.filter(hasRun), ({ lastRunAt = '' }) => lastRunAt).map(
      ({ id, name, lastRunAt, lastRunOk }) => ({
        id,
        kind: 'playbook',
        name,
        ok: lastRunOk ?? null,
        at: lastRunAt,
        detail: playbookOutcome(lastRunOk),
        action: openSection('playbooks'),
      }),
    ),
    triggers: latest(fired, ({ lastFiredAt = 0 }) => lastFiredAt).map(
      ({ id, name, kind, lastFiredAt, fireCount = 0 }) => ({
        id,
        kind: 'trigger',
        name,
        ok: true,
        at: lastFiredAt,
        detail: `${kind || 'trigger'} · fired ${fireCount}×`,
        action: openSection('triggers'),
      }),
    ),
    scheduledTasks: latest(scheduledTasks.filter(hasRun), ({ lastRunAt = '' }) => lastRunAt).map(
      ({ id, name, enabled, lastRunAt, lastRunOk }) => ({
        id,
        kind: 'scheduled-task',
        name,
        ok: enabled === false ? null : lastRunOk !== false,
        at: lastRunAt,
        detail: taskOutcome(enabled, lastRunOk),
        action: openSection('scheduledTasks'),
      }),
    ),
    agentRuns: latest(agentRuns, ({ startedAt }) => startedAt).map((run) => ({
      id: run.runId,
      kind: 'agent-run',
      name: run.inputPreview?.slice(0, RUN_NAME_LENGTH) || run.runId,
      ok: RUN_OUTCOMES[run.status],
      at: run.endedAt ?? run.startedAt,
      detail: run.error ? `${run.status} · ${run.error}` : run.status,
      action: { type: 'open-chat', target: run.sessionId, label: 'Open chat' },
    })),
  };
}

function latest<Entry>(entries: readonly Entry[], timeOf: (entry: Entry) => string | number): Entry[] {
  return entries
    .toSorted((a, b) => Number(timeOf(a) < timeOf(b)) - Number(timeOf(a) > timeOf(b)))
    .slice(0, WORK_LIMIT);
}

function playbookOutcome(ok: boolean | undefined): string {
  if (ok === undefined) return 'ran';
  return ok ? 'ok' : 'failed';
}

function taskOutcome(enabled: boolean | undefined, ok: boolean | undefined): string {
  if (enabled === false) return 'disabled';
  return ok === false ? 'failed' : 'ok';
}

function openSection(target: keyof DashboardWork): DashboardAction {
  return { type: 'open-connections', target, label: 'Open' };
}
