import { join } from 'node:path';
import { lockUntilExit } from '../util/lockUntilExit.ts';

/**
 * Makes this process the only host of the directory's stores; false when another one has them. Each of two hosts, be it
 * a window's or a headless one, would write over what the other has stored.
 */
export function claimStores(directory: string): boolean {
  return lockUntilExit(join(directory, 'server.lock'));
}
