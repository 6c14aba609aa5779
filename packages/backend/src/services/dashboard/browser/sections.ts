/*
 * Draws the more detailed tables of the dashboard, each under the id of the element that shows it.
 * The state is split into its lists, and each list goes to `table` with functions that format one
 * cell of a row. A list that is missing or empty gives an empty string, which tells the caller to
 * put a hint there. `table` inserts what a cell returns as it stands, so a new column has to
 * escape its text itself, through `clipped`, `badge` or `escapeHtml`.
 */
import { nameOfHost, timeToFull } from '@tovrel/shared/observability/dashboardWords.ts';
import { badge, clipped, escapeHtml, figure, gauge, share, table, toneOf } from './markup.ts';
import { type DrawnState, uptimeBadge } from './overview.ts';

/**
 * Derived from the object that `sectionTables` returns, so a renamed key shows up as a type error
 * wherever the old id is used. Declaring a wider return type such as a record of strings would
 * lose that check.
 */
export type SectionId = keyof ReturnType<typeof sectionTables>;

/** The eight tables by the ids of their elements; the empty text for one without rows. */
export function sectionTables(state: DrawnState) {
  // Any of these may be undefined. `table` accepts that, and the nested lists of `apm` and `dem`
  // are reached with `?.`.
  const { slos, uptime, incidents, apm, dem, clusters, capacity } = state;
  // Rates arrive as fractions: an `errorRate` of 0.25 is shown as 25.0%. A capacity row is marked
  // bad below 30 days, so 29.9 is marked and 30 is not; an unknown `daysToFull` counts as infinite
  // and stays unmarked. Trace ids are cut to 16 characters before `clipped`, so their tooltip is
  // short too.
  return {
    slo: table(
      slos,
      [
        ['slo', (slo) => clipped(slo.sloId)],
        ['sli', (slo) => share(slo.sli, 2), 'figure'],
        ['burn rate', (slo) => figure(slo.burnRate, 2, 'x'), 'figure'],
        ['budget', (slo) => share(slo.errorBudgetRemaining, 0), 'figure'],
        ['status', (slo) => (slo.fastBurning ? badge('FAST-BURNING', 'bad') : badge('healthy', 'good'))],
      ],
      { isBad: (slo) => slo.fastBurning },
    ),
    uptime: table(uptime, [
      ['host', (status) => clipped(status.target?.name)],
      ['state', (status) => uptimeBadge(status.state)],
      ['failures', (status) => figure(status.consecutiveFailures), 'figure'],
      ['latency', (status) => figure(status.lastLatencyMs, 0, 'ms'), 'figure'],
      ['error', (status) => escapeHtml(status.lastError), 'prose'],
    ]),
    incidents: table(incidents, [
      ['incident', ({ title }) => clipped(title)],
      [
        'sev',
        ({ severity }) =>
          badge(severity, toneOf(severity, { sev1: 'bad', sev2: 'bad', sev3: 'warn' }, 'muted')),
      ],
      ['status', ({ status }) => badge(status, toneOf(status, { open: 'bad', mitigated: 'warn' }, 'good'))],
      ['affected', ({ affected }) => clipped(affected?.join(', ') || '—')],
      ['rca', ({ rca }) => `<span class="dim">${escapeHtml(rca?.slice(0, 120))}</span>`, 'prose'],
    ]),
    'apm-svc': table(apm?.bottleneckServices, [
      ['service', (stats) => clipped(stats.service)],
      ['spans', (stats) => figure(stats.spanCount), 'figure'],
      ['errors', (stats) => figure(stats.errorCount), 'figure'],
      ['error rate', (stats) => share(stats.errorRate, 1), 'figure'],
      ['p95', (stats) => figure(stats.p95Ms, 0, 'ms'), 'figure'],
    ]),
    'apm-trace': table(apm?.slowestTraces, [
      ['trace', (trace) => clipped(String(trace.traceId).slice(0, 16), 'dim')],
      ['root', (trace) => clipped(trace.rootService)],
      ['spans', (trace) => figure(trace.spanCount), 'figure'],
      ['duration', (trace) => figure(trace.totalDurationMs, 0, 'ms'), 'figure'],
      ['status', (trace) => (trace.hasError ? badge('error', 'bad') : badge('ok', 'good'))],
    ]),
    dem: table(dem?.slowestPages, [
      ['page', (stats) => clipped(stats.page)],
      ['sessions', (stats) => figure(stats.sessions), 'figure'],
      ['p75 lcp', (stats) => figure(stats.p75LcpMs, 0, 'ms'), 'figure'],
      ['p75 inp', (stats) => figure(stats.p75InpMs, 0, 'ms'), 'figure'],
      ['error rate', (stats) => share(stats.errorRate, 1), 'figure'],
    ]),
    clusters: table(clusters, [
      ['context', (health) => clipped(health.context)],
      ['pods', (health) => `${figure(health.runningPods)}/${figure(health.totalPods)}`, 'figure'],
      ['not ready', (health) => figure(health.notReadyPods), 'figure'],
      ['crashloop', (health) => figure(health.crashLoopPods), 'figure'],
      ['restarts', (health) => figure(health.totalRestarts), 'figure'],
      ['nodes', (health) => `${figure(health.nodesReady)}/${figure(health.nodesTotal)}`, 'figure'],
    ]),
    capacity: table(
      capacity,
      [
        ['host', (row) => clipped(nameOfHost(state, row.host))],
        ['disk', (row) => gauge(row.diskPercent), 'gauge'],
        ['full in', (row) => timeToFull(row.daysToFull, ' days'), 'figure'],
      ],
      { isBad: (row) => (row.daysToFull ?? Infinity) < 30 },
    ),
  };
}
