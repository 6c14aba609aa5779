import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { mapConcurrently } from '../../../util/async/mapConcurrently.ts';
import { draftName } from '../../../util/disk/draftName.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { joinPathForOs } from '../osPaths.ts';

/** Each request costs a round trip, whatever it asks for; on this machine many at once spare waking its threads. */
export const REQUESTS_AT_ONCE = 64;

/** One end of a transfer. */
export interface TransferSide {
  terminalId: string;
  type: string;
  os: RemoteOs | undefined;
}

export function describeSide(terminals: TerminalService, terminalId: string): TransferSide {
  return { terminalId, type: terminals.getTerminalType(terminalId), os: terminals.getRemoteOs(terminalId) };
}

/** Whether two tabs reach the same address as the same user. */
export function isOneLogin(terminals: TerminalService, first: TransferSide, second: TransferSide): boolean {
  const identity = terminals.getFileSystemIdentity(first.terminalId);
  return identity !== null && identity === terminals.getFileSystemIdentity(second.terminalId);
}

/** Whether the source tab sees the files of the target directory under the same paths. */
export async function sharesFileSystem(
  terminals: TerminalService,
  source: TransferSide,
  target: TransferSide,
  targetDirectory: string,
): Promise<boolean> {
  if (isOneLogin(terminals, source, target)) return true;
  const machine = terminals.getTransferMachineIdentity(source.terminalId);
  if (!machine || machine !== terminals.getTransferMachineIdentity(target.terminalId)) return false;

  // A loopback address may be a tunnel, and users of one machine may be locked into directories.
  return isVisibleFrom(terminals, source, target, targetDirectory).catch((error) => {
    // No source lies in a directory that the source's user may not enter.
    if (/permission denied/i.test(messageOf(error))) return false;
    throw error;
  });
}

/** Whether one tab sees a directory of another under the same path. */
export async function isVisibleFrom(
  terminals: TerminalService,
  observer: TransferSide,
  owner: TransferSide,
  directory: string,
): Promise<boolean> {
  if (!(await terminals.statFile(observer.terminalId, directory)).isDirectory) return false;
  // Without an answer the stricter rules hold.
  return isOneDirectory(terminals, [owner, directory], [observer, directory]).catch(() => true);
}

/** Whether two tabs mean one directory by their paths: what is created in the first shows in the second, or in one of several. */
export async function isOneDirectory(
  terminals: TerminalService,
  [first, firstPath]: [TransferSide, string],
  [second, ...secondPaths]: [TransferSide, ...string[]],
): Promise<boolean> {
  const name = draftName();
  const trial = joinPathForOs(firstPath, name, first.os);
  await terminals.createFile(first.terminalId, trial);
  try {
    const sightings = await mapConcurrently(secondPaths, REQUESTS_AT_ONCE, (path) =>
      terminals.statFile(second.terminalId, joinPathForOs(path, name, second.os)).catch((error) => {
        // Of many places, one that cannot be looked into says nothing about the others.
        if (secondPaths.length === 1) throw error;
      }),
    );
    return sightings.some((status) => status?.exists);
  } finally {
    await terminals.deletePath(first.terminalId, trial);
  }
}
