/*
 * Condenses one raw sample into what the layouts show: names, sums, the main disk, the share of
 * swap and the sorted lists. describeMachine is the centre, and the types of the lists and their
 * ids are inferred from its result. cutSection works on those lists afterwards and picks the
 * number of rows for a section. The sample itself is left unchanged.
 */
import type {
  MonitorDiskInfo,
  MonitorNetworkInterface,
  MonitorPlatform,
  ResourceMonitorSnapshot,
} from '@tovrel/shared/terminals/resourceMonitor.ts';
import { dotted, formatPlatform, percentOf } from './format.ts';
import {
  type MonitorPresentationConfig,
  type MonitorSectionVisibility,
  resolveMonitorVisibleRows,
} from './presentation.ts';

/** Where each system keeps what fills up, the likeliest first. */
const PRIMARY_MOUNTS: Record<MonitorPlatform, RegExp[]> = {
  windows: [/^c:\\/i, /^[a-z]:\\/i],
  darwin: [/^\/System\/Volumes\/Data$/, /^\/$/],
  linux: [/^\/$/, /^\/home$/],
  unknown: [],
};

export function resolvePrimaryDisk({
  disks = [],
  system,
}: Partial<ResourceMonitorSnapshot>): MonitorDiskInfo | undefined {
  // The order of the patterns outranks the order of the disks: with D:\ sampled before C:\ on
  // Windows, C:\ still comes first. A disk that matches two patterns appears twice, which does not
  // matter as only the first entry is read.
  const preferred = PRIMARY_MOUNTS[system?.platform ?? 'unknown'].flatMap((mount) =>
    disks.filter(({ mountPoint }) => mount.test(mountPoint)),
  );
  // Where no pattern fits, the first disk in sampled order is taken; with no disks the result is
  // undefined.
  return preferred[0] ?? disks[0];
}

/**
 * Without the name, the same shape fits one interface and the sum of many.
 */
export type Traffic = Omit<MonitorNetworkInterface, 'interface'>;

export function sumNetwork(interfaces: readonly Traffic[] = []): Traffic {
  const sum = (rate: keyof Traffic) => interfaces.reduce((total, entry) => total + entry[rate], 0);
  return { rxBytesPerSec: sum('rxBytesPerSec'), txBytesPerSec: sum('txBytesPerSec') };
}

export const bothWays = ({ rxBytesPerSec, txBytesPerSec }: Traffic) => rxBytesPerSec + txBytesPerSec;

function highestFirst<Row>(rows: readonly Row[] | undefined, keyOf: (row: Row) => number | undefined): Row[] {
  // toSorted returns a copy, which the two process lists need, as both start from the same array.
  // A missing figure ranks as 0, and equal rows keep their sampled order.
  return (rows ?? []).toSorted((a, b) => (keyOf(b) ?? 0) - (keyOf(a) ?? 0));
}

/**
 * Inferred, so a list added in describeMachine becomes a valid section id, and cutSection will not
 * compile until it has a budget.
 */
export type MachineFigures = ReturnType<typeof describeMachine>;
export type MonitorLists = MachineFigures['lists'];
export type MonitorDetailSectionId = keyof MonitorLists;

/** What every layout shows of a sample, with its lists in the order in which they matter. */
export function describeMachine(snapshot: Partial<ResourceMonitorSnapshot>, terminalTitle: string) {
  const { system, cpu, memory, processes, network } = snapshot;
  const platform = formatPlatform(system?.platform);
  // An empty hostname also falls back to the title, and then hostLabel shows the title alone
  // instead of "title @ host".
  const hostname = system?.hostname || terminalTitle;
  // A count of 0 is treated as unknown, and the text is left out wherever it would appear.
  const cores = cpu?.logicalCoreCount ? `${cpu.logicalCoreCount} logical` : undefined;
  // Sockets rank by connections, with remote hosts to settle ties: 3 connections to 2 hosts score
  // 3002 and beat 2 connections to 900 hosts at 2900. This holds while hosts stay below 1000. The
  // cores alone keep their sampled order, because their place is their name.
  return {
    snapshot,
    kicker: dotted(platform, system?.connectionType.toUpperCase() || 'LOCAL'),
    hostname,
    hostLabel: hostname === terminalTitle ? terminalTitle : `${terminalTitle} @ ${hostname}`,
    cores,
    meta: dotted(system?.osName || platform, system?.release, system?.arch, cores),
    totals: sumNetwork(network),
    primaryDisk: resolvePrimaryDisk(snapshot),
    swapPercent: percentOf(memory?.swap?.usedBytes, memory?.swap?.totalBytes),
    lists: {
      'cpu-cores': cpu?.corePercents ?? [],
      'cpu-processes': highestFirst(processes, (process) => process.cpuPercent),
      'memory-processes': highestFirst(processes, (process) => process.memoryBytes),
      'network-interfaces': highestFirst(network, bothWays),
      'network-sockets': highestFirst(
        snapshot.networkConnections,
        (socket) => socket.connectionCount * 1000 + socket.remoteHostCount,
      ),
      'storage-disks': highestFirst(snapshot.disks, (disk) => disk.usagePercent),
      'gpu-devices': highestFirst(snapshot.gpus, (gpu) => gpu.utilizationPercent),
    },
  };
}

export function cutSection<Id extends MonitorDetailSectionId>(
  lists: MonitorLists,
  id: Id,
  config: MonitorPresentationConfig,
): MonitorSectionVisibility<MonitorLists[Id][number]> {
  // The row limits come from the config, except that the compact-vertical mode allows a single
  // socket whatever socketRows says.
  const budgets: Record<MonitorDetailSectionId, number> = {
    'cpu-cores': config.coreRows,
    'cpu-processes': config.cpuProcessRows,
    'memory-processes': config.memoryProcessRows,
    'network-interfaces': config.interfaceRows,
    'network-sockets': config.mode === 'compact-vertical' ? 1 : config.socketRows,
    'storage-disks': config.diskRows,
    'gpu-devices': config.gpuRows,
  };
  return resolveMonitorVisibleRows<MonitorLists[Id][number]>(lists[id], budgets[id]);
}
