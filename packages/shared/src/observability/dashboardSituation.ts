import type {
  DashboardAction,
  DashboardExtras,
  DashboardFleet,
  DashboardHost,
  SituationItem,
  SituationSeverity,
} from './dashboard.ts';
import { isNearlyFull, nameOfHost, timeSince, timeToFull } from './dashboardWords.ts';
import type {
  CapacityForecastRow,
  ClusterHealth,
  SloEvaluation,
  SreIncident,
  Strain,
  WatchdogStatus,
} from './observability.ts';

export const SITUATION_LIMIT = 8;

const DISK_WARNING_DAYS = 7;
const DISK_CRITICAL_DAYS = 2;
/** From these means on a machine is overloaded. A load of twice its cores means that as many wait as work. */
const LASTING_LIMITS: Record<Strain, { name: string; limit: number }> = {
  cpu: { name: 'cpu', limit: 90 },
  mem: { name: 'mem', limit: 90 },
  swap: { name: 'swap', limit: 90 },
  load: { name: 'load per core', limit: 200 },
};
const SEVERITY_RANK: Record<SituationSeverity, number> = { critical: 0, warning: 1, info: 2 };

type Entry<List extends keyof DashboardExtras> = NonNullable<DashboardExtras[List]>[number];

/** What needs attention, the worst first; one all-clear item when nothing does. */
export function rankSituation(fleet: DashboardFleet, extras: DashboardExtras = {}): SituationItem[] {
  const items = [
    ...fleet.uptime.map(ofUptime),
    ...fleet.incidents.map(ofIncident),
    ...fleet.slos.map(ofSlo),
    ...fleet.capacity.map((row) => ofDisk(row, nameOfHost(fleet, row.host))),
    ...fleet.hosts.map((row) => ofHost(row, nameOfHost(fleet, row.host))),
    ...fleet.clusters.map(ofCluster),
    ...(extras.playbooks ?? []).map((playbook) => ofPlaybook(playbook, fleet.at)),
    ...(extras.scheduledTasks ?? []).map((task) => ofTask(task, fleet.at)),
    ...(extras.agentRuns ?? []).map(ofAgentRun),
  ].filter((item) => item !== undefined);
  if (items.length === 0) return [allClear(fleet)];
  return items
    .sort((a, b) => SEVERITY_RANK[a.severity] - SEVERITY_RANK[b.severity])
    .slice(0, SITUATION_LIMIT);
}

export function situationHeadline(items: readonly SituationItem[]): string {
  const [first] = items;
  if (!first) return '';
  if (items.length === 1 && first.kind === 'all-clear') return first.title;
  const counts = (['critical', 'warning'] as const).flatMap((severity) => {
    const count = items.filter((item) => item.severity === severity).length;
    return count > 0 ? [`${count} ${severity}`] : [];
  });
  return `${counts.join(' · ') || 'attention'} · ${first.title}`;
}

function ofUptime({
  target,
  state,
  lastError,
  consecutiveFailures,
}: WatchdogStatus): SituationItem | undefined {
  const { name } = target;
  if (!name) return undefined;
  if (state === 'down') {
    return {
      id: `down:${name}`,
      severity: 'critical',
      kind: 'host-down',
      title: `${name} is down`,
      detail: lastError || `${consecutiveFailures} consecutive probe failure(s)`,
      action: openHost(name),
    };
  }
  if (state !== 'degraded') return undefined;
  return {
    id: `deg:${name}`,
    severity: 'warning',
    kind: 'host-degraded',
    title: `${name} is degraded`,
    detail: lastError || 'Watchdog reports degraded',
    action: openHost(name),
  };
}

function ofIncident({ id, title, severity, affected }: SreIncident): SituationItem {
  return {
    id: `inc:${id || title || 'unknown'}`,
    severity: severity === 'sev1' || severity === 'sev2' ? 'critical' : 'warning',
    kind: 'incident',
    title: title || 'Open incident',
    detail: `${severity || 'sev3'} · ${affected.join(', ') || 'no affected hosts'}`,
    action: { type: 'open-chat', label: 'Ask agent' },
  };
}

function ofSlo({
  sloId,
  fastBurning,
  burnRate,
  errorBudgetRemaining,
}: SloEvaluation): SituationItem | undefined {
  if (!fastBurning) return undefined;
  const budget = errorBudgetRemaining === undefined ? '—' : `${Math.round(errorBudgetRemaining * 100)}%`;
  return {
    id: `slo:${sloId}`,
    severity: 'critical',
    kind: 'slo-burn',
    title: `SLO ${sloId} is fast-burning`,
    detail: `burn ${figure(burnRate, 2, 'x')} · budget ${budget}`,
    action: { type: 'open-connections', target: 'playbooks', label: 'Playbooks' },
  };
}

function ofDisk(
  { host, diskPercent, daysToFull }: CapacityForecastRow,
  name: string,
): SituationItem | undefined {
  if (daysToFull === undefined || daysToFull >= DISK_WARNING_DAYS) return undefined;
  const forecast = ` in ${timeToFull(daysToFull)}${daysToFull < 1 ? ' at this pace' : ''}`;
  return {
    id: `disk:${host}`,
    severity: daysToFull < DISK_CRITICAL_DAYS ? 'critical' : 'warning',
    kind: 'disk-full',
    title: `${name} disk full${daysToFull > 0 ? forecast : ''}`,
    detail: `disk ${figure(diskPercent, 1, '%')}`,
    action: openHost(host),
  };
}

function ofHost({ host, golden }: DashboardHost, name: string): SituationItem | undefined {
  const strains = Object.entries(golden?.lasting ?? {}) as [Strain, number][];
  const high = strains.filter(([strain, mean]) => mean >= LASTING_LIMITS[strain].limit);
  if (high.length === 0) return undefined;
  return {
    id: `load:${host}`,
    severity: 'warning',
    kind: 'host-overloaded',
    title: `${name} is overloaded`,
    detail: `${high.map(([strain, mean]) => `${LASTING_LIMITS[strain].name} ${mean.toFixed(0)}%`).join(' · ')} over the last 2 minutes`,
    action: openHost(host),
  };
}

function ofCluster({
  context,
  crashLoopPods,
  notReadyPods,
  totalPods,
}: ClusterHealth): SituationItem | undefined {
  if (crashLoopPods === 0 && notReadyPods === 0) return undefined;
  const name = context || 'cluster';
  return {
    id: `k8s:${name}`,
    severity: crashLoopPods > 0 ? 'critical' : 'warning',
    kind: 'cluster-unhealthy',
    title: `${name} unhealthy`,
    detail: `${crashLoopPods} crashloop · ${notReadyPods} not ready · ${totalPods} pods`,
  };
}

function ofPlaybook(
  { id, name, lastRunAt, lastRunOk }: Entry<'playbooks'>,
  now: number,
): SituationItem | undefined {
  if (lastRunOk !== false) return undefined;
  return {
    id: `pb:${id}`,
    severity: 'warning',
    kind: 'playbook-failed',
    title: `Playbook "${name}" last run failed`,
    detail: `last run ${timeSince(lastRunAt, now) || 'failed'}`,
    action: { type: 'open-connections', target: 'playbooks', label: 'Open playbooks' },
  };
}

function ofTask(
  { id, name, enabled, lastRunAt, lastRunOk }: Entry<'scheduledTasks'>,
  now: number,
): SituationItem | undefined {
  if (enabled === false || lastRunOk !== false) return undefined;
  return {
    id: `task:${id}`,
    severity: 'warning',
    kind: 'task-failed',
    title: `Scheduled task "${name}" last run failed`,
    detail: `last run ${timeSince(lastRunAt, now) || 'failed'}`,
    action: { type: 'open-connections', target: 'scheduledTasks', label: 'Open tasks' },
  };
}

function ofAgentRun(run: Entry<'agentRuns'>): SituationItem | undefined {
  const { runId, sessionId, status, error, inputPreview } = run;
  if (status !== 'failed' && status !== 'aborted') return undefined;
  return {
    id: `run:${runId}`,
    severity: status === 'failed' ? 'warning' : 'info',
    kind: 'agent-failed',
    title: `Agent run ${status}`,
    detail: error || inputPreview || sessionId,
    action: { type: 'open-chat', target: sessionId, label: 'Open chat' },
  };
}

/** Never "All clear" beside a red meter, though nothing is an alarm until it lasts. */
function allClear(fleet: DashboardFleet): SituationItem {
  const { hosts } = fleet;
  const item = { id: 'clear', severity: 'info', kind: 'all-clear' } as const;
  const { length } = hosts;
  const noun = length === 1 ? 'host' : 'hosts';
  const near = hosts.filter((host) => highMeters(host).length > 0);
  if (near.length > 0)
    return {
      ...item,
      title: `${near.length} of ${length} ${noun} near a limit`,
      detail: near.map((row) => [nameOfHost(fleet, row.host), ...highMeters(row)].join(' ')).join(' · '),
    };
  const silent = hosts.filter(isSilent).length;
  if (silent > 0)
    return {
      ...item,
      title: `${silent} of ${length} ${noun} not reporting`,
      detail: 'No monitor panel shows them, or they do not answer. Nothing else needs attention.',
    };
  return {
    ...item,
    title: `All clear · ${length > 0 ? `${length} ${noun} reporting` : 'nothing to act on'}`,
    detail: 'No down hosts, fast-burning SLOs, or failed runs.',
  };
}

function highMeters({ golden }: DashboardHost): string[] {
  const meters = { cpu: golden?.cpuPercent, mem: golden?.memPercent, disk: golden?.diskPercentMax };
  return Object.entries(meters).flatMap(([name, percent]) =>
    percent !== undefined && isNearlyFull(percent) ? `${name} ${percent.toFixed(0)}%` : [],
  );
}

/** It was monitored, and its latest sample brought no figures. */
export function isSilent({ golden }: Pick<DashboardHost, 'golden'>): boolean {
  return (
    golden !== undefined && (golden.cpuPercent ?? golden.memPercent ?? golden.diskPercentMax) === undefined
  );
}

function openHost(target: string): DashboardAction {
  return { type: 'open-host', target, label: 'Open host' };
}

function figure(value: number | undefined, decimals: number, unit: string): string {
  return value === undefined ? '—' : `${value.toFixed(decimals)}${unit}`;
}
