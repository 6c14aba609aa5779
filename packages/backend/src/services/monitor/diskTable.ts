import type { MonitorDiskInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { percent } from './looseValues.ts';

const BYTES_PER_BLOCK = 1024;
const MEMORY_FILESYSTEMS = /^(tmpfs|devtmpfs)|^(none|overlay)$/;

/** Reads what `df -P -k` prints, in its order. */
export function parseDfEntries(text: string): MonitorDiskInfo[] {
  return text
    .split('\n')
    .slice(1)
    .flatMap((line) => {
      const [filesystem = '', total, used, available, , ...mountPoint] = line.trim().split(/\s+/);
      if (mountPoint.length === 0 || !(Number(total) > 0)) return [];
      return {
        filesystem,
        mountPoint: mountPoint.join(' '),
        totalBytes: Number(total) * BYTES_PER_BLOCK,
        usedBytes: Number(used) * BYTES_PER_BLOCK,
        availableBytes: Number(available) * BYTES_PER_BLOCK,
        usagePercent: percent(Number(used), Number(total)),
      };
    });
}

/** The disks of a Linux machine. */
export function parseDfOutput(text: string): MonitorDiskInfo[] {
  return byUsedBytes(parseDfEntries(text).filter(({ filesystem }) => !MEMORY_FILESYSTEMS.test(filesystem)));
}

export function byUsedBytes(disks: MonitorDiskInfo[]): MonitorDiskInfo[] {
  return disks.sort((a, b) => b.usedBytes - a.usedBytes);
}
