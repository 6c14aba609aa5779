import { randomUUID } from 'node:crypto';
import type { RemoteOs } from '@tovrel/shared/terminals.ts';
import type { TerminalService } from '../TerminalService.ts';
import { joinPathForOs } from './osPaths.ts';

/** One end of a transfer. */
export interface TransferSide {
  terminalId: string;
  type: string;
  os: RemoteOs | undefined;
}

export function describeSide(terminals: TerminalService, terminalId: string): TransferSide {
  return { terminalId, type: terminals.getTerminalType(terminalId), os: terminals.getRemoteOs(terminalId) };
}

/** Whether the source tab sees the files of the target directory under the same paths. */
export async function sharesFileSystem(
  terminals: TerminalService,
  source: TransferSide,
  target: TransferSide,
  targetDirectory: string,
): Promise<boolean> {
  const areEqual = (identify: (terminalId: string) => string | null) => {
    const identity = identify(source.terminalId);
    return identity !== null && identity === identify(target.terminalId);
  };
  if (areEqual((id) => terminals.getFileSystemIdentity(id))) return true;
  if (!areEqual((id) => terminals.getTransferMachineIdentity(id))) return false;

  // A loopback address may be a tunnel, and users of one machine may be locked into directories: only a trial tells.
  if (!(await terminals.statFile(source.terminalId, targetDirectory)).isDirectory) return false;
  const trial = joinPathForOs(targetDirectory, `.${randomUUID().slice(0, 8)}.part`, target.os);
  try {
    await terminals.createFile(target.terminalId, trial);
  } catch {
    return true;
  }
  try {
    return (await terminals.statFile(source.terminalId, trial)).exists;
  } finally {
    await terminals.deletePath(target.terminalId, trial);
  }
}
