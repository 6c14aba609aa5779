import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { troubledFleet, watched } from '@tovrel/testing/observability/troubledFleet.ts';
import { GoldenSignals } from '../sre/GoldenSignals.ts';
import { MetricsLedger } from '../sre/MetricsLedger.ts';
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
    [
      {
        hosts: [
          { host: 'a', golden: { host: 'a', at: 0, cpuPercent: 3, diskPercentMax: 91 } },
          { host: 'b' },
        ],
      },
      '1 of 2 hosts near a limit',
    ],
    [disk(6.96), '1 warning · a disk full in 7.0d'],
    [disk(0.035), '1 critical · a disk full in 50 min at this pace'],
    [disk(0), '1 critical · a disk full'],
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

const IDLE = {
  cpu: { usagePercent: 3, logicalCoreCount: 4 },
  memory: { usagePercent: 30, swap: { usedBytes: 1, totalBytes: 100 } },
  loadAverage: [0.1, 0, 0],
};

/** The dashboard of tabs that are all sampled every two seconds, with `partsAt` telling what a sample holds. */
function monitored(tabs: string[], seconds: number, partsAt: (second: number, tab: string) => object) {
  const ledger = new MetricsLedger();
  for (let second = 0; second <= seconds; second += 2) {
    for (const terminalId of tabs) {
      const parts = { ...IDLE, ...partsAt(second, terminalId) };
      ledger.record(terminalId, {
        timestamp: second * 1000,
        terminalId,
        ...parts,
      } as ResourceMonitorSnapshot);
    }
  }
  return new DashboardService({
    goldenSignals: new GoldenSignals({ ledger }),
    uptimeWatchdog: { allStatus: () => [] },
    sloService: { evaluateAll: async () => [] },
    incidentLedger: { list: () => [] },
    getTabs: () => tabs.toReversed().map((id) => ({ id, title: id, machine: id.replace(/ .*/, '') })),
  });
}

test('a machine that stays at its limit is no all-clear, and a short peak is no alarm', async () => {
  const cpu = { cpu: { usagePercent: 100 } };
  const memory = (usagePercent: number, usedBytes: number) => ({
    memory: { usagePercent, swap: { usedBytes, totalBytes: 100 } },
  });
  const silent = { cpu: undefined, memory: undefined, loadAverage: undefined };
  const cases: [what: string, partsAt: (second: number) => object, finding?: string][] = [
    ['idle', () => ({})],
    ['a peak of a minute and a half', (second) => (second > 210 ? cpu : {})],
    ['all processors', (second) => (second > 170 ? cpu : {}), 'cpu 100%'],
    ['a short rest in between', (second) => (second % 30 > 0 ? cpu : {}), 'cpu 92%'],
    ['over again', (second) => (second < 280 ? cpu : {})],
    ['memory', () => memory(95, 1), 'mem 95%'],
    ['memory and swap', () => memory(95, 99), 'mem 95% · swap 99%'],
    ['the swap of macOS', () => ({ ...memory(80, 99), system: { platform: 'darwin' } })],
    ['as much work as processors', () => ({ loadAverage: [4, 4, 4] })],
    ['work that waits for a disk', () => ({ loadAverage: [12, 9, 9] }), 'load per core 300%'],
    ['a sample that failed', (second) => (second === 250 ? silent : cpu), 'cpu 100%'],
    ['silence in between', (second) => (second > 200 && second < 270 ? silent : cpu)],
    ['silence now', (second) => (second === 300 ? silent : cpu)],
  ];
  for (const [what, partsAt, finding] of cases) {
    const { headline, situation } = await monitored(['db'], 300, partsAt).state();
    if (finding) {
      assert.equal(headline, '1 warning · db is overloaded', what);
      assert.equal(situation[0]!.detail, `${finding} over the last 2 minutes`, what);
    } else {
      assert.doesNotMatch(headline, /warning/, what);
    }
  }
});

test('two tabs of one machine are one host, which reports as long as one of them does', async () => {
  const full = { disks: [{ usagePercent: 97 }] };
  const tabs = ['db', 'db (2)', 'db (1)', 'web'];
  const dashboard = monitored(tabs, 4, (_second, tab) =>
    tab === 'db' ? { cpu: undefined, memory: undefined } : full,
  );
  const { headline, hosts, capacity } = await dashboard.state();
  assert.equal(headline, '2 critical · db (1) disk full');
  for (const rows of [hosts, capacity])
    assert.deepEqual(
      rows.map(({ host }) => host),
      ['db (1)', 'web'],
    );
});
