import type { MonitorDiskInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { percent } from './looseValues.ts';

const BYTES_PER_BLOCK = 1024;
const MEMORY_FILESYSTEMS = /^(tmpfs|devtmpfs|efivarfs)|^(none|overlay)$/;

/** Reads what `df -P -k` prints, in its order. */
export function parseDfEntries(text: string): MonitorDiskInfo[] {
  return text
    .split('\n')
    .slice(1)
    .flatMap((line) => {
      const fields = line.trim().split(/\s+/);
      // Both names may hold blanks, as network shares do; the share in use tells where the sizes stand.
      const share = fields.findIndex((field, index) => index >= 4 && /^(\d+%|-)$/.test(field));
      const [total, used, available] = fields.slice(share - 3, share);
      const mountPoint = fields.slice(share + 1);
      if (share < 0 || mountPoint.length === 0 || !(Number(total) > 0)) return [];
      return {
        filesystem: fields.slice(0, share - 3).join(' '),
        mountPoint: mountPoint.join(' '),
        totalBytes: Number(total) * BYTES_PER_BLOCK,
        usedBytes: Number(used) * BYTES_PER_BLOCK,
        availableBytes: Number(available) * BYTES_PER_BLOCK,
        // What a file system keeps for the administrator is free space to nobody else.
        usagePercent: Number(available) === 0 ? 100 : percent(Number(used), Number(total)),
      };
    });
}

/** The disks of a Linux machine. */
export function parseDfOutput(text: string): MonitorDiskInfo[] {
  const disks = parseDfEntries(text).filter(
    (disk) => !MEMORY_FILESYSTEMS.test(disk.filesystem) && !isFullByNature(disk),
  );
  return byUsedBytes(disks);
}

/** Snap packages and running AppImages are mounted images. Beside one, the fullest disk would be full for ever. */
function isFullByNature({ filesystem, mountPoint }: MonitorDiskInfo): boolean {
  return /^(\/var\/lib\/snapd)?\/snap\/|^\/tmp\/\.mount_/.test(mountPoint) || /^\/dev\/sr\d/.test(filesystem);
}

export function byUsedBytes(disks: MonitorDiskInfo[]): MonitorDiskInfo[] {
  return disks.sort((a, b) => b.usedBytes - a.usedBytes);
}
