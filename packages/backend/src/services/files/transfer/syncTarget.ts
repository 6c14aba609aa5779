import { quoteUnixWord } from '../../../util/text/quoteUnixWord.ts';
import type { PlanOptions } from './planning/TransferPlan.ts';

/** More files than these reach the disk sooner along with all else that waits for it. */
const FEW_FILES = 32;
/** A disk that is busy for longer with what others have written is asked for the files alone. */
const DISK_LIMIT_MS = 60_000;

/**
 * Waits until the target's disk holds what was copied. A power failure within the next half minute would otherwise leave empty
 * files, and nothing of the sources that a move removes.
 */
export async function syncTarget(
  { terminals, target: { terminalId }, targetDirectory, cancellation }: PlanOptions,
  paths: readonly string[],
): Promise<void> {
  const syncDisk = async () => {
    const directory = quoteUnixWord(targetDirectory);
    // Through SSHFS and its like that would reach no disk, but say that it has.
    const command = `df -PT ${directory} | tail -n 1 | grep -qv ' fuse[. ]' && sync -f ${directory} && echo synced`;
    // Start files that ask something get an end for an answer.
    const answer = await terminals.execOnTerminal(terminalId, command, DISK_LIMIT_MS, { stdin: '' });
    return answer?.stdout.trim() === 'synced';
  };
  if (paths.length > FEW_FILES && (await cancellation.awaitWithCancellation(syncDisk))) return;
  await cancellation.awaitWithCancellation(() => terminals.syncFiles(terminalId, targetDirectory, paths));
}
