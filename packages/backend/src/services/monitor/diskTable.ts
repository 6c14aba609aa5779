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

/** The disks of a Linux machine, from `df` and the system's table of mounts. */
export function parseDfOutput(text: string, mountTable: string): MonitorDiskInfo[] {
  const readOnly = findReadOnly(mountTable, /^(\S+) \S+ \S+ (\S+)/, 'ro');
  const disks = parseDfEntries(text).filter(
    ({ filesystem }) => !MEMORY_FILESYSTEMS.test(filesystem) && !readOnly.has(filesystem),
  );
  return byUsedBytes(disks);
}

/**
 * What nobody can write to, such as a mounted image, by the names that `df` uses. Images are always full, and beside one
 * the fullest disk would be so for ever. `entry` finds the name and the options in a line of the table.
 */
export function findReadOnly(mountTable: string, entry: RegExp, mark: string): Set<string> {
  const [readOnly, writable] = [new Set<string>(), new Set<string>()];
  for (const line of mountTable.split('\n')) {
    const [, name, options] = entry.exec(line) ?? [];
    if (!name || !options) continue;
    const mounts = options.split(/, ?/).includes(mark) ? readOnly : writable;
    mounts.add(name.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))));
  }
  // A disk may also be shown a second time, only for reading.
  return readOnly.difference(writable);
}

export function byUsedBytes(disks: MonitorDiskInfo[]): MonitorDiskInfo[] {
  return disks.sort((a, b) => b.usedBytes - a.usedBytes);
}
