import { statfsSync } from 'node:fs';
import { join } from 'node:path';
import { lockUntilExit } from '../util/lockUntilExit.ts';
import { claimShare } from './claimShare.ts';

/** As Linux numbers NFS, SMB in three versions, FUSE, 9P, Ceph and Lustre. */
const SHARED_FILE_SYSTEMS = [
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x65735546, 0x01021997, 0x00c36400, 0x0bd00bd0,
];

/**
 * Makes this process the only host of the directory's stores; false when another one has them. Each of two hosts, be it
 * a window's or a headless one, would write over what the other has stored.
 */
export async function claimStores(directory: string): Promise<boolean> {
  if (!lockUntilExit(join(directory, 'server.lock'))) return false;
  // A drive that several machines share may keep a lock to the one that has asked for it, and does not say so.
  return !SHARED_FILE_SYSTEMS.includes(statfsSync(directory).type) || claimShare(directory);
}
