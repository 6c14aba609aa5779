/*
 * Checks the path from a monitor snapshot to a forecast: snapshots are flattened to points, the
 * ledger keeps the newest points of each host, and the golden signals read trends and days to full
 * from it. Points carry made-up times, so days of history are recorded in an instant. The early
 * tests pin the storage and the slope arithmetic against plain arrays and a direct calculation;
 * the later ones pin which rises count as a trend and which do not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { mean, sum } from '@tovrel/shared/util/statistics.ts';
import { GoldenSignals } from './GoldenSignals.ts';
import { flattenSnapshot, type MetricPoint } from './MetricPoint.ts';
import { MetricsLedger } from './MetricsLedger.ts';

const DISK = 'diskUsagePercentMax';

/**
 * Records one value a day for host a, beginning at time 0, so that a step of 1 between values is a
 * slope of 1 per day.
 */
function daily(values: number[], metric = DISK): MetricsLedger {
  const ledger = new MetricsLedger();
  for (const [day, value] of values.entries())
    ledger.recordPoint({ host: 'a', at: day * DAY_MS, [metric]: value });
  return ledger;
}

test('a snapshot gives the metrics that it carries and no others', () => {
  // An empty device list gives no metric, but a device without a figure counts as 0, and so does
  // an empty process list. Disks give their largest value and networks their sum. The load of 3
  // comes without a core count, so loadPercent is missing.
  const cases: [object, object][] = [
    [{ error: 'gone', disks: [], network: [], gpus: [] }, {}],
    [
      { disks: [{}], processes: [] },
      { [DISK]: 0, processCount: 0 },
    ],
    [
      {
        disks: [{}, { usagePercent: 40 }],
        network: [{ rxBytesPerSec: 1 }, { rxBytesPerSec: 2, txBytesPerSec: 5 }],
      },
      { [DISK]: 40, netRxBytesPerSec: 3, netTxBytesPerSec: 5 },
    ],
    [
      {
        cpu: { usagePercent: 0 },
        memory: { usagePercent: 2 },
        loadAverage: [3, 9, 9],
        gpus: [{ utilizationPercent: 4 }],
        uptimeSeconds: 5,
      },
      { cpuUsagePercent: 0, memoryUsagePercent: 2, loadAvg1: 3, gpuUsagePercent: 4, uptimeSeconds: 5 },
    ],
  ];
  for (const [parts, metrics] of cases) {
    // The cast lets a case name just the parts it is about. The strict comparison also fails on a
    // member that is present but undefined.
    const snapshot = { timestamp: 7, terminalId: 'a', ...parts } as ResourceMonitorSnapshot;
    assert.deepEqual(flattenSnapshot('a', snapshot), { host: 'a', at: 7, ...metrics });
  }
});

test('the ring gives back the newest points as they came, through growth and wrap', () => {
  const ledger = new MetricsLedger({ perHostLimit: 150 });
  const points: MetricPoint[] = [];
  // 400 points go through a ring of 150, so it fills up and then overwrites its oldest points more
  // than once. Some points lack loadAvg1, and a metric first seen at 89 holds NaN, which must come
  // back as NaN and not as absent.
  for (let at = 0; at < 400; at++) {
    const point = {
      host: 'a',
      at,
      ...(at % 7 > 0 && { loadAvg1: at * 2 }),
      ...(at % 90 === 89 && { own: Number.NaN }),
    };
    points.push(point);
    ledger.recordPoint(point);
    assert.deepEqual(ledger.series('a'), points.slice(-150));
    // The point at 0 has no loadAvg1, so the third value arrives at 3. From then on the value
    // rises by exactly 2 per millisecond, gaps or not.
    assert.equal(ledger.trendSlopePerDay('a', 'loadAvg1'), at < 3 ? undefined : 2 * DAY_MS);
  }
  // Both bounds are inclusive. The point at 301 is missing because 301 is a multiple of 7 and
  // carries no loadAvg1.
  assert.deepEqual(ledger.metricSeries('a', 'loadAvg1', { sinceMs: 300, untilMs: 302 }).points, [
    { at: 300, value: 600 },
    { at: 302, value: 604 },
  ]);
  // The last point is at 399, so this window is empty.
  assert.equal(ledger.trendSlopePerDay('a', 'loadAvg1', { sinceMs: 500 }), undefined);
});

test('the kept sums give the slope that the textbook gives, however often the ring has turned', () => {
  const ledger = new MetricsLedger({ perHostLimit: 1000 });
  for (let step = 1; step <= 3500; step++) {
    // The sine of a square scatters the values by up to 30 around a slow rise, which leaves a
    // small slope among large swings.
    const value = 50 + step / 100 + 30 * Math.sin(step ** 2);
    // Times near 1.7e12 have squares far beyond the integers a double holds exactly, so sums over
    // raw times would lose the slope. The metric is also absent for long stretches, 300 of every
    // 700 steps.
    ledger.recordPoint({ host: 'a', at: 1.7e12 + step * 2003, ...(step % 700 < 400 && { [DISK]: value }) });
    if (step % 97 > 0) continue;
    const { points } = ledger.metricSeries('a', DISK);
    // The reference works with distances from the mean, which keeps its own rounding error small.
    const meanAt = mean(points.map(({ at }) => at));
    const meanValue = mean(points.map(({ value }) => value));
    const covariance = sum(points.map(({ at, value }) => (at - meanAt) * (value - meanValue)));
    const slope = (covariance * DAY_MS) / sum(points.map(({ at }) => (at - meanAt) ** 2));
    // A window from 0 takes in all kept points, so it must give the same slope as no window.
    for (const window of [undefined, { sinceMs: 0 }]) {
      assert.ok(Math.abs(ledger.trendSlopePerDay('a', DISK, window)! / slope - 1) < 1e-9, `at step ${step}`);
    }
  }
});

test('only a rising metric is forecast, and the latest point alone says where it stands', () => {
  // The threshold is 60. The first case rises by 1 a day from 52 and needs 8 days; the third is
  // past it and gives 0, while the falling one gives nothing although it too is past it. In the
  // last case the slope must not be positive at all: the slightest rounding residue above zero
  // would turn the answer into 0.
  const cases: [number[], number | undefined][] = [
    [[50, 51, 52], 8],
    [[50, 51], undefined],
    [[94, 95, 96], 0],
    [[98, 97, 96], undefined],
    [Array(1000).fill(96.1), undefined],
  ];
  for (const [values, days] of cases) assert.equal(daily(values).daysUntilThreshold('a', DISK, 60), days);

  const ledger = daily([50, 51, 52]);
  assert.equal(ledger.trendSlopePerDay('a', DISK), 1);
  // The slope is fitted to all points, not taken from the last two: for 50, 51, 52 and 63 the
  // products sum to 20 and the squared times to 5, which gives 4.
  ledger.recordPoint({ host: 'a', at: 3 * DAY_MS, [DISK]: 63 });
  assert.equal(ledger.trendSlopePerDay('a', DISK), 4);
  // The slope still exists, but without a current value there is no distance to the threshold.
  ledger.recordPoint({ host: 'a', at: 4 * DAY_MS });
  assert.equal(ledger.daysUntilThreshold('a', DISK, 95), undefined);

  // Points at one single time have no spread in time to divide by.
  for (const value of [1, 2, 3]) ledger.recordPoint({ host: 'same time', at: 5, [DISK]: value });
  assert.equal(ledger.trendSlopePerDay('same time', DISK), undefined);
});

test('a closed tab is forgotten, and a silent one keeps its past but not its last figures', () => {
  const ledger = daily([97, 97]);
  ledger.recordPoint({ host: 'closed', at: DAY_MS, [DISK]: 97 });
  const signals = new GoldenSignals({ ledger, now: () => 0 });
  const row = { host: 'a', diskPercent: 97, daysToFull: 0 };
  assert.deepEqual(signals.capacityForecast(), [row, { ...row, host: 'closed' }]);
  // Time is counted in seconds after the last recorded points, and only tab a is open.
  const sweep = (seconds: number, isConnected = true) =>
    ledger.sweep(new Map([['a', { isConnected }]]), DAY_MS + seconds * 1000);
  // At exactly 60 seconds a is not yet silent; the change is the removal of the closed host.
  assert.equal(sweep(60), true);
  assert.deepEqual(signals.capacityForecast(), [row]);
  // At 61 seconds a gets an empty point, and at 66 that point is recent, so nothing is added.
  assert.deepEqual([sweep(61), sweep(66)], [true, false]);
  assert.deepEqual(signals.capacityForecast(), [{ host: 'a' }]);
  assert.equal(ledger.series('a').length, 3);

  ledger.recordPoint({ host: 'a', at: DAY_MS + 70_000, [DISK]: 97 });
  assert.deepEqual([sweep(71), sweep(72, false)], [false, true], 'a lost connection is seen at once');
  assert.deepEqual(signals.capacityForecast(), [{ host: 'a' }]);
});

test('golden signals join the latest point, the trends and the given sources', () => {
  const ledger = daily([83, 84, 85]);
  const plain = new GoldenSignals({ ledger, now: () => 9 });
  // The disk grows by 1 a day and stands at 85, so 10 days remain to the default threshold of 95.
  // The time is that of the clock, not of the point.
  assert.deepEqual(plain.reportAll(), [{ host: 'a', at: 9, diskPercentMax: 85, diskDaysToFull: 10 }]);
  assert.deepEqual(plain.capacityForecast({ diskFullThresholdPercent: 80 }), [
    { host: 'a', diskPercent: 85, daysToFull: 0 },
  ]);

  const failed = daily([10, 20, 30], 'cpuUsagePercent');
  // The latest point has no CPU figure, so the report has no current value but keeps the trend of
  // 10 a day.
  failed.recordPoint({ host: 'a', at: 3 * DAY_MS });
  const sourced = new GoldenSignals({
    ledger: failed,
    now: () => 3_600_001,
    latencyFor: () => [{ ms: 100 }, { ms: 20 }],
    errorRateFor: (_host, sinceMs) => sinceMs,
  });
  // The two latencies arrive unsorted: the lower is the median and the higher serves both upper
  // percentiles. The error rate of 1 is the start time passed to its source, one hour before now.
  assert.deepEqual(sourced.report('a'), {
    host: 'a',
    at: 3_600_001,
    latencyP50Ms: 20,
    latencyP95Ms: 100,
    latencyP99Ms: 100,
    errorRate: 1,
    cpuTrendPerDay: 10,
  });
});

test('a full disk counts as full from the first sample on, though it grows no more', () => {
  // Neither a single sample nor a level line has a rising slope, so the 0 cannot come from the
  // slope.
  for (const values of [[97], [97, 97, 97, 97]])
    assert.equal(new GoldenSignals({ ledger: daily(values) }).report('a').diskDaysToFull, 0);
});

test('a busy minute is no trend, and a busy hour is', () => {
  const ledger = new MetricsLedger();
  const signals = new GoldenSignals({ ledger });
  for (let minute = 0; minute <= 48; minute++) {
    // The check precedes the recording, so the first round asks about an unknown host and the last
    // about a span of 47 minutes. The point at 48 brings the trend, 1 a minute or 1440 a day.
    assert.equal(signals.report('a').cpuTrendPerDay, undefined, `after ${minute} minutes`);
    ledger.recordPoint({ host: 'a', at: minute * 60_000, cpuUsagePercent: minute });
  }
  assert.equal(Math.round(signals.report('a').cpuTrendPerDay!), 1440);
});

test('a file that is copied in the first minute fills no disk, and a leak does within the hour', () => {
  const ledger = new MetricsLedger();
  const signals = new GoldenSignals({ ledger });
  for (let at = 0; at < 120_000; at += 2000) {
    // The step from 15.4 to 15.8 within two minutes would look like a steep rise to a fitted line.
    ledger.recordPoint({ host: 'copy', at, [DISK]: at < 30_000 ? 15.4 : 15.8 });
    ledger.recordPoint({ host: 'leak', at, [DISK]: 61 + at / 60_000 });
    assert.equal(signals.report('copy').diskDaysToFull, undefined, `after ${at} ms`);
  }
  const [copy, leak] = signals.capacityForecast();
  assert.deepEqual(copy, { host: 'copy', diskPercent: 15.8 });
  // The last leak sample is at 118 seconds with about 62.97 percent. The 32.03 points left to 95
  // take as many minutes at 1 a minute.
  assert.equal(Math.round(leak!.daysToFull! * 24 * 60), 32);
});

test('a disk that has stopped filling is not about to be full, and one that fills on is', () => {
  // A line fitted to the whole 90 minutes rises in all four cases, even in the emptied one, so the
  // sign of that slope cannot tell them apart. Only the log is still rising at the end.
  const cases: [what: string, percentAt: (minute: number) => number, isFilling: boolean][] = [
    ['a copy that is complete', (minute) => (minute < 60 ? 40 : 60), false],
    ['emptied after it was full', (minute) => (minute < 60 ? 98 * (minute / 60) : 30), false],
    ['a larger disk beside it', (minute) => (minute < 60 ? 27 : 80), false],
    ['a log that grows', (minute) => 40 + minute / 6, true],
  ];
  for (const [what, percentAt, isFilling] of cases) {
    const ledger = new MetricsLedger();
    for (let minute = 0; minute <= 90; minute++)
      ledger.recordPoint({ host: 'a', at: minute * 60_000, [DISK]: percentAt(minute) });
    assert.equal(new GoldenSignals({ ledger }).report('a').diskDaysToFull !== undefined, isFilling, what);
  }
});
