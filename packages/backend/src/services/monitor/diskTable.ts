import type { MonitorDiskInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { percent } from './looseValues.ts';

const BYTES_PER_BLOCK = 1024;
/** A container shows its own root so, and the machine around it those of all containers, whose disk it lists anyway. */
const OVERLAYS = new Set(['overlay', 'none']);
const MEMORY_TYPES = ['tmpfs', 'devtmpfs', 'ramfs', 'efivarfs'];
/** Programs that mount images for users; the system believes that one could write there. */
const IMAGE_TYPES = ['fuse.squashfuse', 'fuse.squashfuse_ll', 'fuse.snapfuse', 'fuse.fuseiso'];
const UNFILLABLE_TRAITS = ['ro', ...MEMORY_TYPES, ...IMAGE_TYPES];

/** Reads what `df -P -k` prints, in its order, and the counts of `df -P -i` as if they were sizes. */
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
        // As `df` reckons it: what is kept for the administrator or taken by other volumes is free to nobody.
        usagePercent: percent(Number(used), Number(used) + Number(available)),
      };
    });
}

/** The disks of a Linux machine, from `df`, `df -i` and the system's table of mounts. */
export function parseDfOutput(text: string, inodeText: string, mountTable: string): MonitorDiskInfo[] {
  const unfillable = findUnfillable(mountTable, /^(\S+) (\S+) (\S+ \S+)/, UNFILLABLE_TRAITS);
  const inodes = new Map(parseDfEntries(inodeText).map((entry) => [entry.mountPoint, entry.usagePercent]));
  const disks = parseDfEntries(text).flatMap((disk) => {
    const { filesystem, mountPoint, usagePercent } = disk;
    if (unfillable.has(mountPoint) || (OVERLAYS.has(filesystem) && mountPoint !== '/')) return [];
    const inodePercent = inodes.get(mountPoint) ?? 0;
    if (inodePercent <= usagePercent) return disk;
    // A disk that has room for more bytes, but for no more files, is just as full.
    return { ...disk, filesystem: `${filesystem} · inodes`, usagePercent: inodePercent };
  });
  return byUsedBytes(disks);
}

/**
 * Where nobody can write to a disk, such as the mount point of an image. Images are always full, and beside one the
 * fullest disk would be so for ever. `entry` finds the device, the mount point and the traits in a line of the table.
 */
export function findUnfillable(mountTable: string, entry: RegExp, marks: readonly string[]): Set<string> {
  const mounts = mountTable.split('\n').flatMap((line) => {
    const [, device, mountPoint, traits] = entry.exec(line) ?? [];
    if (!device || !mountPoint || !traits) return [];
    const isMarked = traits.split(/[ ,]+/).some((trait) => marks.includes(trait));
    return { device, mountPoint: withoutEscapes(mountPoint), isMarked };
  });
  // A disk may also be shown a second time, only for reading.
  const writable = new Set(mounts.filter(({ isMarked }) => !isMarked).map(({ device }) => device));
  // Of two at one point, the later mount covers the earlier.
  const deviceAt = new Map(mounts.map(({ mountPoint, device }) => [mountPoint, device]));
  return new Set([...deviceAt].filter(([, device]) => !writable.has(device)).map(([point]) => point));
}

/** Linux writes blanks as octal numbers. */
function withoutEscapes(name: string): string {
  return name.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
}

export function byUsedBytes(disks: MonitorDiskInfo[]): MonitorDiskInfo[] {
  return disks.sort((a, b) => b.usedBytes - a.usedBytes);
}
