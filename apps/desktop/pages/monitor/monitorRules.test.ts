/*
 * Pins down the rules behind the monitor page by calling its plain functions with fixed inputs and
 * comparing the results, without drawing anything. Most tests run a small table of cases through
 * one function, and the values sit on or next to a limit, so that a moved threshold or a changed
 * comparison shows up here. The tests share no state and can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatAge, formatBytes, formatBytesPerSec, formatUptime, formatWatts } from './format.ts';
import { formatGpuCompactValue, formatGpuMemoryFootprint } from './gpuFigures.ts';
import { describeMachine, resolvePrimaryDisk } from './machineFigures.ts';
import { resolveMonitorPresentationMode } from './presentation.ts';

test('the size of the panel chooses the layout, the narrow one first', () => {
  // 311 / 230 is 1.352 and reaches the ratio of 1.35, while 310 / 230 is 1.348 and does not.
  // Likewise 400 / 215 is 1.86 and reaches 1.85, but 397 / 215 is 1.847.
  const cases = [
    [0, 0, 'standard'],
    [140, 100, 'compact-vertical'],
    [230, 311, 'compact-vertical'],
    [230, 310, 'dense'],
    [400, 215, 'compact-horizontal'],
    [397, 215, 'dense'],
    [250, 150, 'dense'],
    [1181, 861, 'standard'],
    [2000, 860, 'dense'],
  ] as const;
  for (const [width, height, mode] of cases)
    assert.equal(resolveMonitorPresentationMode(width, height), mode, `${width} × ${height}`);
});

test('figures take their unit before they are rounded', () => {
  // 1,048,575 bytes are one short of a megabyte, so the unit stays KB although 1023.999 rounds to
  // 1024.0. TB is the last unit, hence 1024.0 TB.
  assert.deepEqual(
    [-1, Number.NaN, 1023, 1024, 1_048_575, 1024 ** 5].map((bytes) => formatBytes(bytes)),
    ['0 B', '0 B', '1023 B', '1.0 KB', '1024.0 KB', '1024.0 TB'],
  );
  assert.deepEqual(
    [0.4, 1023.5, 1024 ** 4].map((rate) => formatBytesPerSec(rate)),
    ['0 B/s', '1024 B/s', '1024.0 GB/s'],
  );
  assert.deepEqual([0, 71.25, undefined].map(formatWatts), ['0 W', '71.3 W', '--']);
  assert.deepEqual([59, 3600, 86_400].map(formatUptime), ['0m', '1h 0m', '1d 0h 0m']);
  // Both arguments are in milliseconds: 1000 - 1 is 999, not yet a second. A time of 0 counts as
  // unknown.
  assert.deepEqual([formatAge(1, 1000), formatAge(1, 1001), formatAge(0)], ['now', '1s ago', '--']);
});

test('a GPU shows what is known of it', () => {
  const bare = { utilizationPercent: 45, memoryUsedMiB: 0, memoryTotalMiB: 0 };
  assert.equal(formatGpuMemoryFootprint(bare), 'VRAM unavailable');
  assert.equal(formatGpuMemoryFootprint({ ...bare, sharedMemoryUsedMiB: 512 }), 'shared 512.0 MB');
  // 2048 of 8192 MiB is 25%. A temperature of 0 is a reading and must not be dropped as missing.
  assert.equal(
    formatGpuCompactValue({
      ...bare,
      memoryUsedMiB: 2048,
      memoryTotalMiB: 8192,
      powerUsageWatts: 120,
      temperatureC: 0,
    }),
    'GPU 45.0% · VRAM 25.0% · 120 W · 0°C',
  );
});

test('the primary disk is where the system keeps its data', () => {
  // The drive letter matches in either case and from the last place; an unknown platform takes the
  // first disk.
  const cases = [
    ['windows', ['\\\\share', 'D:\\', 'c:\\'], 'c:\\'],
    ['darwin', ['/', '/System/Volumes/Data'], '/System/Volumes/Data'],
    ['linux', ['/srv', '/home'], '/home'],
    ['unknown', ['/srv', '/'], '/srv'],
  ] as const;
  for (const [platform, mounts, primary] of cases) {
    const disks = mounts.map((mountPoint) => ({
      mountPoint,
      filesystem: '',
      totalBytes: 1,
      usedBytes: 0,
      availableBytes: 1,
      usagePercent: 0,
    }));
    assert.equal(
      resolvePrimaryDisk({ disks, system: { platform, connectionType: 'ssh' } })?.mountPoint,
      primary,
    );
  }
});

test('lists are ranked without a change to the sample, also where figures are missing', () => {
  const processes = [
    { pid: 1, name: 'a' },
    { pid: 2, name: 'b', cpuPercent: 3 },
    { pid: 3, name: 'c', memoryBytes: 9 },
  ];
  const { lists } = describeMachine({ processes }, 'tab');
  const pids = [lists['cpu-processes'], lists['memory-processes'], processes].map((list) =>
    list.map(({ pid }) => pid).join(''),
  );
  // Process 2 leads by CPU and 3 by memory. Those without a figure follow in their former order,
  // and the sample itself still reads 123.
  assert.deepEqual(pids, ['213', '312', '123']);
});
