/*
 * Turns a described machine into short entries of label, text and percentage for the small monitor
 * panels. The two ultra functions supply the columns and pills of one layout, and barMetrics the
 * bars of the other. They read the lists of describeMachine, which arrive sorted, so the first
 * GPU, process or interface is the busiest. A missing part, such as memory or a disk, becomes
 * undefined in the array and is filtered out at the end, so the results vary in length.
 */
import {
  dotted,
  formatBytes,
  formatBytesPerSec,
  formatLoads,
  formatPercent,
  formatTraffic,
  formatUsage,
  percentOf,
} from './format.ts';
import type { MachineFigures } from './machineFigures.ts';
import { type MonitorTone, resolveSwapTone, resolveUsageTone } from './tones.ts';

/**
 * Both texts are ready to show. The percentage is only for the bar, may be missing and may pass
 * 100, so the meters clamp it.
 */
export interface Metric {
  label: string;
  value: string;
  detail?: string;
  percent?: number;
  tone?: MonitorTone;
}

/**
 * Entries are objects, so this drops just the guards that failed; a metric whose figure is 0
 * stays.
 */
const known = (metrics: (Metric | false | undefined)[]) => metrics.filter((metric) => !!metric);
/**
 * An undefined percent gives "--" as the text and leaves the bar empty.
 */
const share = (label: string, percent: number | undefined, detail: string, tone?: MonitorTone): Metric => ({
  label,
  value: formatPercent(percent),
  percent,
  detail,
  tone,
});

/**
 * An undefined `more` is left out by dotted. Without a CPU sample the result is undefined, which
 * `known` removes.
 */
function cpuMetric({ snapshot: { cpu } }: MachineFigures, more?: string): Metric | undefined {
  return (
    cpu &&
    share(
      'CPU',
      cpu.usagePercent,
      dotted(`usr ${formatPercent(cpu.userPercent)}`, `sys ${formatPercent(cpu.systemPercent)}`, more),
    )
  );
}

/** The columns of a low and wide panel. */
export function ultraMetricModules(machine: MachineFigures): Metric[] {
  const { snapshot, swapPercent, primaryDisk: disk, totals, lists } = machine;
  const { cpu, memory, loadAverage } = snapshot;
  const [gpu] = lists['gpu-devices'];
  // Both directions are measured against the faster one: at 300 B/s in and 100 B/s out, RX stands
  // at 100% and TX at 33.3%. The floor of 1 gives an idle machine 0 instead of a division by zero.
  const traffic = (label: string, rate: number, tone: MonitorTone): Metric => ({
    label,
    value: formatBytesPerSec(rate),
    detail: lists['network-interfaces'][0]?.interface ?? 'no iface',
    percent: percentOf(rate, Math.max(1, totals.rxBytesPerSec, totals.txBytesPerSec)),
    tone,
  });
  // Swap is compared with undefined because 0% in use must still be shown. LOAD is set against the
  // logical cores, so a first load of 6 on 8 cores gives 75%; without a core count, one core is
  // assumed.
  return known([
    cpuMetric(machine),
    memory && share('RAM', memory.usagePercent, formatUsage(memory), resolveUsageTone(memory.usagePercent)),
    swapPercent !== undefined &&
      share('SWAP', swapPercent, formatUsage(memory?.swap), resolveSwapTone(swapPercent)),
    disk &&
      share(
        'DISK',
        disk.usagePercent,
        dotted(disk.mountPoint, formatBytes(disk.usedBytes)),
        resolveUsageTone(disk.usagePercent),
      ),
    traffic('RX', totals.rxBytesPerSec, 'rx'),
    traffic('TX', totals.txBytesPerSec, 'tx'),
    loadAverage && {
      label: 'LOAD',
      value: loadAverage[0].toFixed(2),
      detail: formatLoads(loadAverage),
      percent: percentOf(loadAverage[0], Math.max(1, cpu?.logicalCoreCount ?? 1)),
    },
    gpu && share('GPU', gpu.utilizationPercent, gpu.name || 'accelerator', 'warn'),
  ]);
}

export function ultraInfoPills({ lists, primaryDisk: disk, cores }: MachineFigures): Metric[] {
  const [process] = lists['cpu-processes'];
  const interfaces = lists['network-interfaces'];
  // PROC and NET have no guard and so remain even for an empty sample. STORE takes a colour only
  // at the danger level.
  return known([
    { label: 'PROC', value: process ? `${process.name} ${formatPercent(process.cpuPercent)}` : '0 total' },
    { label: 'NET', value: `${interfaces.length} iface · ${lists['network-sockets'].length} sockets` },
    disk && {
      label: 'STORE',
      value: `${disk.mountPoint} · ${formatBytes(disk.availableBytes)} free`,
      tone: resolveUsageTone(disk.usagePercent) === 'danger' ? 'danger' : 'default',
    },
    cores !== undefined && { label: 'CPU', value: cores },
    interfaces[0] && {
      label: 'IFACE',
      value: `${interfaces[0].interface} ${formatTraffic(interfaces[0])}`,
      tone: 'rx',
    },
  ]);
}

/** The bars of a narrow and tall panel. */
export function barMetrics(machine: MachineFigures): Metric[] {
  const { snapshot, swapPercent, primaryDisk: disk } = machine;
  const { memory, loadAverage } = snapshot;
  // For memory, swap and disk the amounts are the value and the percentage is the detail, the
  // other way round from the columns.
  return known([
    cpuMetric(machine, loadAverage && `load ${formatLoads(loadAverage, '/')}`),
    memory && {
      label: 'RAM',
      value: formatUsage(memory),
      detail: `used ${formatPercent(memory.usagePercent)} · avail ${formatBytes(memory.availableBytes)}`,
      percent: memory.usagePercent,
      tone: resolveUsageTone(memory.usagePercent),
    },
    swapPercent !== undefined && {
      label: 'SWAP',
      value: formatUsage(memory?.swap),
      detail: `used ${formatPercent(swapPercent)}`,
      percent: swapPercent,
      tone: resolveSwapTone(swapPercent),
    },
    disk && {
      label: 'DISK',
      value: formatUsage(disk),
      detail: dotted(disk.mountPoint, formatPercent(disk.usagePercent)),
      percent: disk.usagePercent,
      tone: resolveUsageTone(disk.usagePercent),
    },
  ]);
}
