import { chmodSync, statSync } from 'node:fs';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('closeToOthers');

/** The mode of a new file that is nobody else's business; its owner's mask may take more away. */
export const CLOSED_TO_OTHERS = 0o660;

/**
 * Takes away what everybody may do with a file or directory of this user's. The rights of its group stay: an administrator
 * may have given them, as for backups.
 */
export function closeToOthers(path: string): void {
  // A drive may know no rights, or let nobody write.
  log.attempt(`Closing ${path} to other users`, undefined, () => {
    const status = statSync(path, { throwIfNoEntry: false });
    if (status && status.uid === process.getuid?.() && status.mode & 0o007)
      chmodSync(path, status.mode & 0o7770);
  });
}
