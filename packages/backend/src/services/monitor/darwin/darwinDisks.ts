import type { MonitorDiskInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { byUsedBytes, findUnfillable, parseDfEntries } from '../diskTable.ts';

/** What `diskutil` tells of one device. */
interface DarwinDiskMetadata {
  deviceIdentifier: string;
  mountPoint?: string;
  volumeName?: string;
  content?: string;
  /** The device of the container that holds the volume. */
  containerReference?: string;
  roles?: string[];
}

/** Volumes that belong to the system's own upkeep. */
const HIDDEN_ROLES: ReadonlySet<string> = new Set([
  'Preboot',
  'Recovery',
  'VM',
  'Update',
  'Hardware',
  'xART',
]);

/** The volumes that a user knows, from `df`, `mount` and the two lists of `diskutil` as JSON. */
export function parseDarwinDisks(
  dfText: string,
  mountTable: string,
  diskListJson: string,
  apfsJson: string,
): MonitorDiskInfo[] {
  const devices = parseDarwinDiskMetadata(diskListJson, apfsJson);
  const dataContainers = new Set(
    Array.from(devices.values(), (device) =>
      device.roles?.includes('Data') ? device.containerReference : undefined,
    ),
  );
  const readOnly = findUnfillable(mountTable, /^(\S+) on (.*) \((.*)\)$/, ['read-only']);
  const disks = parseDfEntries(dfText).flatMap((entry) => {
    if (!entry.filesystem.startsWith('/dev/disk')) return [];
    // The system's own volume is sealed, and shares its room with the user's.
    if (readOnly.has(entry.mountPoint) && entry.mountPoint !== '/') return [];
    const identifier = entry.filesystem.slice('/dev/'.length);
    const device = devices.get(identifier);
    const roles = device?.roles ?? [];
    const mountPoint = device?.mountPoint ?? entry.mountPoint;
    const container = device?.containerReference;
    const hasDataVolume = container !== undefined && dataContainers.has(container);
    if (isHidden(roles, mountPoint, hasDataVolume)) return [];
    return { ...entry, filesystem: device?.volumeName ?? device?.content ?? identifier, mountPoint };
  });
  return byUsedBytes(disks);
}

/** The system's volume and the user's data share one container: the data volume stands for both. */
function isHidden(roles: readonly string[], mountPoint: string, hasDataVolume: boolean): boolean {
  const isData = roles.includes('Data');
  const isSystem = roles.includes('System');
  return (
    roles.some((role) => HIDDEN_ROLES.has(role)) ||
    (hasDataVolume && (isSystem || (mountPoint === '/' && !isData))) ||
    (mountPoint.startsWith('/System/Volumes/') && !isData)
  );
}

function parseDarwinDiskMetadata(diskListJson: string, apfsJson: string): Map<string, DarwinDiskMetadata> {
  const devices = new Map<string, DarwinDiskMetadata>();
  const write = (device: DarwinDiskMetadata) =>
    devices.set(device.deviceIdentifier, { ...devices.get(device.deviceIdentifier), ...device });

  const walk = (node: PlainObject, containerReference?: string) => {
    const deviceIdentifier = textOf(node.DeviceIdentifier);
    const content = textOf(node.Content);
    if (deviceIdentifier) {
      write({
        deviceIdentifier,
        mountPoint: textOf(node.MountPoint),
        volumeName: textOf(node.VolumeName),
        content,
        containerReference,
      });
    }
    const isContainer = deviceIdentifier && content?.includes('APFS_Container');
    for (const list of [node.Partitions, node.APFSVolumes, node.AllDisksAndPartitions]) {
      for (const child of objectsIn(list)) walk(child, isContainer ? deviceIdentifier : containerReference);
    }
  };
  walk(parseJsonObject(diskListJson));

  for (const container of objectsIn(parseJsonObject(apfsJson).Containers)) {
    for (const volume of objectsIn(container.Volumes)) {
      const deviceIdentifier = textOf(volume.DeviceIdentifier);
      if (!deviceIdentifier) continue;
      write({
        deviceIdentifier,
        containerReference: textOf(container.ContainerReference),
        volumeName: textOf(volume.Name),
        roles: Array.isArray(volume.Roles) ? volume.Roles.filter((role) => typeof role === 'string') : [],
      });
    }
  }
  return devices;
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function objectsIn(list: unknown): PlainObject[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

/** Where `diskutil` is silent, `df` alone has to do. */
function parseJsonObject(text: string): PlainObject {
  try {
    return asRecord(JSON.parse(text));
  } catch {
    return {};
  }
}
