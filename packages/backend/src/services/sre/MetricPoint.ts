import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { sum } from '@tovrel/shared/util/statistics.ts';
import { present } from '../../util/present.ts';

/** One sample of one host. Its members are the names by which the whole system knows host metrics. */
export interface MetricPoint {
  /** A tab's id, or "local". */
  host: string;
  at: number;
  cpuUsagePercent?: number;
  memoryUsagePercent?: number;
  swapUsagePercent?: number;
  loadAvg1?: number;
  /** The load that falls to one processor; at 100 there is as much work as they can do. */
  loadPercent?: number;
  diskUsagePercentMax?: number;
  netRxBytesPerSec?: number;
  netTxBytesPerSec?: number;
  gpuUsagePercent?: number;
  processCount?: number;
  uptimeSeconds?: number;
  /** Any further number is a metric like the others. */
  [metric: string]: number | string | undefined;
}

/** The metrics that the point carries, each with its value. */
export function metricsOf(point: MetricPoint): [metric: string, value: number][] {
  return Object.entries(point).filter(
    (entry): entry is [string, number] => entry[0] !== 'at' && typeof entry[1] === 'number',
  );
}

/** The point of a snapshot; what the snapshot lacks is absent from it. */
export function flattenSnapshot(host: string, snapshot: ResourceMonitorSnapshot): MetricPoint {
  const { cpu, memory, loadAverage, disks, network, gpus, processes } = snapshot;
  return present({
    host,
    at: snapshot.timestamp,
    cpuUsagePercent: numeric(cpu?.usagePercent),
    memoryUsagePercent: numeric(memory?.usagePercent),
    swapUsagePercent: swapUsage(snapshot),
    loadAvg1: numeric(loadAverage?.[0]),
    loadPercent: share(loadAverage?.[0], cpu?.logicalCoreCount),
    diskUsagePercentMax: combine(disks, 'usagePercent', largest),
    netRxBytesPerSec: combine(network, 'rxBytesPerSec', sum),
    netTxBytesPerSec: combine(network, 'txBytesPerSec', sum),
    gpuUsagePercent: combine(gpus, 'utilizationPercent', largest),
    processCount: processes?.length,
    uptimeSeconds: numeric(snapshot.uptimeSeconds),
  });
}

const numeric = (value: unknown) => (typeof value === 'number' ? value : undefined);

const share = (part: unknown, whole: unknown) =>
  typeof part === 'number' && typeof whole === 'number' && whole > 0 ? (part / whole) * 100 : undefined;

/** macOS makes swap files as it needs them, so that they are always nearly full. */
const swapUsage = ({ system, memory }: ResourceMonitorSnapshot) =>
  system?.platform === 'darwin' ? undefined : share(memory?.swap?.usedBytes, memory?.swap?.totalBytes);

const largest = (values: number[]) => Math.max(...values);

function combine<Device>(
  devices: Device[] | undefined,
  member: keyof Device,
  reduce: (values: number[]) => number,
): number | undefined {
  return devices?.length ? reduce(devices.map((device) => numeric(device[member]) ?? 0)) : undefined;
}
