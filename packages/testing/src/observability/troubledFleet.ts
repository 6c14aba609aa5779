import type { DashboardExtras, DashboardFleet } from '@tovrel/shared/observability/dashboard.ts';
import type { WatchdogState, WatchdogStatus } from '@tovrel/shared/observability/observability.ts';

const AT = Date.UTC(2026, 0, 5, 14, 9, 41);

export function watched(
  name: string,
  state: WatchdogState,
  more: Partial<WatchdogStatus> = {},
): WatchdogStatus {
  const target = { id: name, name, kind: 'tcp', address: name, downAfter: 3, intervalMs: 30_000 } as const;
  return { target, state, consecutiveFailures: state === 'down' ? 3 : 0, ...more };
}

/** A bad afternoon with a row in every section of the dashboard; `text` rewrites whatever comes from outside. */
export function troubledFleet(text = (plain: string) => plain): {
  fleet: DashboardFleet;
  extras: DashboardExtras;
} {
  const [web, db, core] = [text('web-01'), text('db-01'), text('core-sw1')];
  const sample = { at: AT, cpuPercent: 42, memPercent: 53.8 };
  const page = { page: text('/checkout'), sessions: 412, p75LcpMs: 3100, errorRate: 0.025 };
  const fleet: DashboardFleet = {
    at: AT,
    hosts: [
      {
        host: web,
        golden: { ...sample, host: web, diskPercentMax: 93, cpuTrendPerDay: 1.5, diskDaysToFull: 1.5 },
      },
      { host: db, golden: { ...sample, host: db, cpuPercent: 7.25, diskPercentMax: 61, diskDaysToFull: 30 } },
      { host: core },
    ],
    slos: [
      {
        sloId: text('orders'),
        sli: 0.97,
        total: 100,
        good: 97,
        burnRate: 30,
        errorBudgetRemaining: 0.125,
        fastBurning: true,
        at: AT,
      },
      { sloId: text('search'), total: 0, good: 0, fastBurning: false, at: AT },
    ],
    uptime: [
      watched(web, 'degraded', { lastLatencyMs: 840, lastError: text('502 Bad Gateway') }),
      watched(core, 'down'),
    ],
    incidents: [
      {
        id: 'inc-1',
        title: text('Orders fail'),
        severity: text('sev3'),
        status: 'open',
        affected: [web, db],
        source: 'watchdog',
        createdAt: AT,
        rca: text('The journal filled the disk.'),
        timeline: [],
      },
    ],
    apm: {
      bottleneckServices: [
        { service: text('orders-api'), spanCount: 1200, errorCount: 30, errorRate: 0.025, p95Ms: 912.4 },
      ],
      slowestTraces: [
        {
          traceId: text('4bf92f3577b34da6a3ce929d0e0e4736'),
          rootService: text('edge'),
          spanCount: 14,
          totalDurationMs: 5012,
          hasError: true,
          services: [],
          at: AT,
        },
      ],
    },
    dem: { slowestPages: [page], poorPages: [page] },
    clusters: [
      {
        context: text('prod-eu'),
        totalPods: 48,
        runningPods: 46,
        notReadyPods: 2,
        crashLoopPods: 0,
        totalRestarts: 4,
        nodesReady: 6,
        nodesTotal: 6,
      },
    ],
    capacity: [
      { host: web, diskPercent: 93, daysToFull: 1.5 },
      { host: db, diskPercent: 61, daysToFull: 30 },
    ],
  };
  const extras: DashboardExtras = {
    playbooks: [
      { id: 'pb', name: text('Rotate logs'), lastRunAt: '2026-01-05T13:00:00.000Z', lastRunOk: false },
    ],
    triggers: [{ id: 'tr', name: text('On disk alarm'), kind: 'pattern', lastFiredAt: AT, fireCount: 2 }],
    scheduledTasks: [
      { id: 'st', name: text('Nightly backup'), enabled: false, lastRunAt: '2026-01-05T02:00:00.000Z' },
    ],
    agentRuns: [
      {
        runId: 'r1',
        sessionId: text('chat'),
        status: 'aborted',
        startedAt: AT - 9000,
        inputPreview: text('Why is web-01 slow?'),
      },
      { runId: 'r2', sessionId: text('chat'), status: 'running', startedAt: AT },
    ],
  };
  return { fleet, extras };
}
