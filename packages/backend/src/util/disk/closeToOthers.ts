import { chmodSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('closeToOthers');

/** The mode of a new file that is nobody else's business; its owner's mask may take more away. */
export function modeOfNewFile(path: string): number {
  return letsOthersIn(dirname(path)) ? 0o660 : 0o666;
}

/** Takes away what everybody may do with a file or directory of this user's, where they can reach it. */
export function closeToOthers(path: string): void {
  if (letsOthersIn(dirname(path))) takeFromOthers(path);
}

/** The rights of the group stay: an administrator may have given them, as for backups. */
export function takeFromOthers(path: string): void {
  // A drive may know no rights, or let nobody write.
  log.attempt(`Closing ${path} to other users`, undefined, () => {
    const status = statSync(path, { throwIfNoEntry: false });
    if (status && status.uid === process.getuid?.() && status.mode & 0o007)
      chmodSync(path, status.mode & 0o7770);
  });
}

/**
 * A directory that keeps them out may let in a group, as for backups. New files are not of that group, so it reads them by
 * what everybody may do.
 */
function letsOthersIn(directory: string): boolean {
  return (statSync(directory).mode & 0o001) !== 0;
}
