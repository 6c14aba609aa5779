/*
 * Turns raw values of unknown shape into the monitor's typed records, one function per kind of
 * record. Each function makes a reader with readerOf, fetches members by long name or short key
 * and converts them to numbers or text, except that the system record goes through
 * sanitizeSystemInfo. A record that lacks its essential values becomes undefined, while disks and
 * graphics cards are always answered, with zeros for missing figures. No state is kept between
 * calls, so their order does not matter.
 */
import type {
  MonitorCpuInfo,
  MonitorDiskInfo,
  MonitorGpuInfo,
  MonitorMemoryInfo,
  MonitorNetworkInterface,
  MonitorProcessInfo,
} from '@tovrel/shared/terminals/resourceMonitor.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../../util/present.ts';
import { asNumber, asText, percent } from '../looseValues.ts';
import { type CollectedSystemInfo, sanitizeSystemInfo } from '../monitorSystem.ts';
import { type MonitorSocketEntry, normalizeProtocol } from '../sockets/MonitorSocketEntry.ts';
import { sanitizeDiskFilesystem } from './sanitizeDiskFilesystem.ts';

/** Reads a member under its long name or, where that says nothing, under its short key. */
type MemberReader = (name: string, key: string) => unknown;

/**
 * Only null and undefined count as saying nothing: a 0, false or empty text under the long name
 * wins over the short key. Short keys have a meaning only within their own record: i is the
 * interface of a network but the pid of a process or socket.
 */
export function readerOf(value: unknown): MemberReader {
  const record = asRecord(value);
  return (name, key) => record[name] ?? record[key];
}

export function normalizeWindowsSystem(value: unknown): CollectedSystemInfo {
  const read = readerOf(value);
  return sanitizeSystemInfo({
    hostname: read('hostname', 'h'),
    osName: read('osName', 'o'),
    release: read('release', 'r'),
    arch: read('arch', 'a'),
    shell: read('shell', 'sh'),
  });
}

export function normalizeWindowsCpu(value: unknown): MonitorCpuInfo | undefined {
  const read = readerOf(value);
  const usagePercent = asNumber(read('usagePercent', 'u'));
  if (usagePercent === undefined) return undefined;
  const cores = read('corePercents', 'c');
  // Entries that asNumber answers with undefined drop out and later ones move up, so an index here
  // need not be the core's own number. An empty result is passed on as undefined below.
  const corePercents = Array.isArray(cores) ? cores.map(asNumber).filter((share) => share !== undefined) : [];
  return present({
    usagePercent,
    corePercents: corePercents.length > 0 ? corePercents : undefined,
    logicalCoreCount: asNumber(read('logicalCoreCount', 'l')),
    modelName: asText(read('modelName', 'm')),
  });
}

export function normalizeWindowsMemory(value: unknown): MonitorMemoryInfo | undefined {
  const read = readerOf(value);
  const totalBytes = asNumber(read('totalBytes', 't'));
  const usedBytes = asNumber(read('usedBytes', 'u'));
  const availableBytes = asNumber(read('availableBytes', 'a'));
  // Compared with undefined because 0 is a valid reading, for instance of available memory.
  if (totalBytes === undefined || usedBytes === undefined || availableBytes === undefined) return undefined;
  // Swap is nested and uses the keys t and u again, so it needs a reader of its own. Its two
  // figures count only together: a total without a used amount gives no swap, while the rest of
  // the record stands.
  const readSwap = readerOf(read('swap', 's'));
  const swapTotal = asNumber(readSwap('totalBytes', 't'));
  const swapUsed = asNumber(readSwap('usedBytes', 'u'));
  return present({
    totalBytes,
    usedBytes,
    availableBytes,
    freeBytes: asNumber(read('freeBytes', 'f')),
    usagePercent: asNumber(read('usagePercent', 'p')) ?? percent(usedBytes, totalBytes),
    swap:
      swapTotal === undefined || swapUsed === undefined
        ? undefined
        : { totalBytes: swapTotal, usedBytes: swapUsed },
  });
}

export function normalizeDisk(value: unknown): MonitorDiskInfo {
  const read = readerOf(value);
  const totalBytes = asNumber(read('totalBytes', 't')) ?? 0;
  const usedBytes = asNumber(read('usedBytes', 'u')) ?? 0;
  const filesystem = read('filesystem', 'f');
  // Uses || because trimmed answers a missing member with an empty text. Given only { f: 'NTFS' }
  // the mount point is NTFS, and given nothing it is disk. It must be settled first, since it is
  // also the fallback for a blank file system label.
  const mountPoint = trimmed(read('mountPoint', 'm')) || trimmed(filesystem) || 'disk';
  return {
    filesystem: sanitizeDiskFilesystem(filesystem, mountPoint),
    mountPoint,
    totalBytes,
    usedBytes,
    availableBytes: asNumber(read('availableBytes', 'a')) ?? 0,
    usagePercent: asNumber(read('usagePercent', 'p')) ?? percent(usedBytes, totalBytes || 1),
  };
}

/**
 * The share of memory in use is worked out only for a total above 0, so without a total it stays
 * undefined although both amounts read 0. A reported share, even 0, takes precedence.
 */
export function normalizeGpu(value: unknown): MonitorGpuInfo {
  const read = readerOf(value);
  const memoryUsedMiB = asNumber(read('memoryUsedMiB', 'm')) ?? 0;
  const memoryTotalMiB = asNumber(read('memoryTotalMiB', 't')) ?? 0;
  return present({
    name: asText(read('name', 'n')),
    utilizationPercent: asNumber(read('utilizationPercent', 'u')) ?? 0,
    memoryUsedMiB,
    memoryTotalMiB,
    memoryUsagePercent:
      asNumber(read('memoryUsagePercent', 'p')) ??
      (memoryTotalMiB > 0 ? percent(memoryUsedMiB, memoryTotalMiB) : undefined),
    memoryUtilizationPercent: asNumber(read('memoryUtilizationPercent', 'mu')),
    sharedMemoryUsedMiB: asNumber(read('sharedMemoryUsedMiB', 's')),
    temperatureC: asNumber(read('temperatureC', 'tc')),
    powerUsageWatts: asNumber(read('powerUsageWatts', 'pw')),
    powerLimitWatts: asNumber(read('powerLimitWatts', 'pl')),
    powerState: asText(read('powerState', 'ps')),
    memoryClockMHz: asNumber(read('memoryClockMHz', 'mc')),
  });
}

export function normalizeNetwork(value: unknown): MonitorNetworkInterface | undefined {
  const read = readerOf(value);
  const name = asText(read('interface', 'i'));
  if (name === undefined) return undefined;
  return {
    interface: name,
    rxBytesPerSec: asNumber(read('rxBytesPerSec', 'r')) ?? 0,
    txBytesPerSec: asNumber(read('txBytesPerSec', 't')) ?? 0,
  };
}

export function normalizeProcess(value: unknown): MonitorProcessInfo | undefined {
  const read = readerOf(value);
  const pid = asNumber(read('pid', 'i'));
  const name = asText(read('name', 'n'));
  if (pid === undefined || name === undefined) return undefined;
  return present({
    pid,
    name,
    user: asText(read('user', 'usr')),
    cpuPercent: asNumber(read('cpuPercent', 'c')),
    memoryBytes: asNumber(read('memoryBytes', 'm')),
    command: asText(read('command', 'cmd')),
    path: asText(read('path', 'p')),
    state: asText(read('state', 's')),
  });
}

/**
 * Only the local address is required, and a blank one counts as missing. Ports and pid may stay
 * undefined.
 */
export function normalizeSocketEntry(value: unknown): MonitorSocketEntry | undefined {
  const read = readerOf(value);
  const localAddress = trimmed(read('localAddress', 'la'));
  if (!localAddress) return undefined;
  return {
    protocol: normalizeProtocol(trimmed(read('protocol', 'p'))),
    state: asText(read('state', 's')),
    localAddress,
    localPort: asNumber(read('localPort', 'lp')),
    remoteAddress: asText(read('remoteAddress', 'ra')),
    remotePort: asNumber(read('remotePort', 'rp')),
    pid: asNumber(read('pid', 'i')),
    processName: asText(read('processName', 'n')),
    user: asText(read('user', 'u')),
  };
}

/**
 * The ?? keeps null and undefined from becoming the words "null" and "undefined".
 */
function trimmed(value: unknown): string {
  return String(value ?? '').trim();
}
