import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import { troubledFleet, watched } from '@tovrel/testing/observability/troubledFleet.ts';
import { DashboardService } from './DashboardService.ts';

test('the situation lists the worst first, and its headline counts only what is listed', () => {
  const { fleet, extras } = troubledFleet();
  const { situation, headline, empty } = presentDashboard(fleet, extras);
  assert.deepEqual(
    situation.map(({ severity, title, detail }) => `${severity} | ${title} | ${detail}`),
    [
      'critical | core-sw1 is down | 3 consecutive probe failure(s)',
      'critical | SLO orders is fast-burning | burn 30.00x · budget 13%',
      'critical | web-01 disk full in 1.5d | disk 93.0%',
      'warning | web-01 is degraded | 502 Bad Gateway',
      'warning | Orders fail | sev3 · web-01, db-01',
      'warning | prod-eu unhealthy | 0 crashloop · 2 not ready · 48 pods',
      'warning | Playbook "Rotate logs" last run failed | last run 1 h ago',
      'info | Agent run aborted | Why is web-01 slow?',
    ],
  );
  assert.deepEqual([headline, empty], ['3 critical · 4 warning · core-sw1 is down', []]);

  const disk = (daysToFull: number) => ({ capacity: [{ host: 'a', daysToFull }] });
  const nineDown = Array.from({ length: 9 }, (_, index) => watched(`h${index}`, 'down'));
  for (const [change, expected] of [
    [{}, 'All clear · nothing to act on'],
    [{ hosts: [{ host: 'a' }], ...disk(7) }, 'All clear · 1 host reporting'],
    [
      { hosts: [{ host: 'a', golden: { host: 'a', at: 0, cpuTrendPerDay: 1 } }, { host: 'b' }] },
      '1 of 2 hosts not reporting',
    ],
    [disk(6.96), '1 warning · a disk full in 7.0d'],
    [disk(0), '1 critical · a disk full in 0.0d'],
    [{ ...disk(1), hostNames: { a: 'db $&' } }, '1 critical · db $& disk full in 1.0d'],
    [{ uptime: nineDown, ...disk(3) }, '8 critical · h0 is down'],
  ] satisfies [object, string][]) {
    assert.equal(presentDashboard({ ...emptyFleet(0), ...change }).headline, expected);
  }
  assert.equal(
    presentDashboard(emptyFleet(0), { agentRuns: extras.agentRuns }).headline,
    'attention · Agent run aborted',
  );
});

test('the work lists hold the latest eight of what has run', () => {
  const { extras } = troubledFleet();
  const ran = (day: number) => ({ id: `${day}`, name: `day ${day}`, lastRunAt: `2026-01-0${day}` });
  const { work } = presentDashboard(emptyFleet(0), {
    ...extras,
    playbooks: [{ id: 'never', name: 'never' }, ...[1, 9, 2, 8, 3, 7, 4, 6, 5].map(ran)],
  });
  assert.equal(work.playbooks.map(({ id }) => id).join(''), '98765432');
  assert.deepEqual(
    [...work.triggers, ...work.scheduledTasks, ...work.agentRuns].map(({ name, ok, detail }) => [
      name,
      ok,
      detail,
    ]),
    [
      ['On disk alarm', true, 'pattern · fired 2×'],
      ['Nightly backup', null, 'disabled'],
      ['r2', null, 'running'],
      ['Why is web-01 slow?', false, 'aborted'],
    ],
  );
});

test('a state joins reports and probes by name, cuts its sections and outlives failing extras', async () => {
  const { fleet } = troubledFleet();
  const dashboard = new DashboardService({
    goldenSignals: {
      reportAll: () => fleet.hosts.flatMap(({ golden }) => golden ?? []),
      capacityForecast: () => [],
    },
    uptimeWatchdog: { allStatus: () => [watched('core-sw1', 'up'), ...fleet.uptime] },
    sloService: { evaluateAll: async () => fleet.slos },
    incidentLedger: { list: () => Array(11).fill(fleet.incidents[0]) },
    getExtras() {
      throw new Error('The catalogue is broken.');
    },
  });
  const { hosts, work, empty } = await dashboard.state();
  assert.deepEqual(
    hosts.map(({ host, golden, uptime }) => [host, golden?.cpuPercent, uptime?.state]),
    [
      ['web-01', 42, 'degraded'],
      ['db-01', 7.25, undefined],
      ['core-sw1', undefined, 'down'],
    ],
  );
  assert.deepEqual(Object.values(work).flat(), []);
  assert.deepEqual(
    empty.map(({ section }) => section),
    ['apm', 'dem', 'clusters', 'capacity'],
  );
  assert.equal(
    await dashboard.summary(),
    '3 hosts · 1 down · 1 degraded · 10 open incidents · 1 SLO fast-burning',
  );
});
