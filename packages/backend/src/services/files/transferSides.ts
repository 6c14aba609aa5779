import type { RemoteOs } from '@tovrel/shared/terminals.ts';
import type { TerminalService } from '../TerminalService.ts';

/** One end of a transfer. */
export interface TransferSide {
  terminalId: string;
  type: string;
  os: RemoteOs | undefined;
}

/**
 * Whether two tabs show one file system: two users of one machine, or an SSH tab that leads back to this one, may or
 * may not.
 */
export type FileSystemRelation = 'same' | 'possible' | 'none';

export function describeSide(terminals: TerminalService, terminalId: string): TransferSide {
  return { terminalId, type: terminals.getTerminalType(terminalId), os: terminals.getRemoteOs(terminalId) };
}

export function relateFileSystems(
  terminals: TerminalService,
  sourceTerminalId: string,
  targetTerminalId: string,
): FileSystemRelation {
  const areEqual = (identify: (terminalId: string) => string | null) => {
    const identity = identify(sourceTerminalId);
    return identity !== null && identity === identify(targetTerminalId);
  };
  if (areEqual((id) => terminals.getFileSystemIdentity(id))) return 'same';
  return areEqual((id) => terminals.getTransferMachineIdentity(id)) ? 'possible' : 'none';
}
