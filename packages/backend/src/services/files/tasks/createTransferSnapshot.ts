/*
 * Turns a transfer request into the snapshot of a queued task, or throws at the first condition
 * that rules the transfer out. The paths are checked first, then the two tabs, and the record is
 * built last from the values that passed. Sources are not measured here, so byte and file counts
 * start at zero.
 */
import { randomUUID } from 'node:crypto';
import type {
  FileTransferRequest,
  FileTransferTaskSnapshot,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { present } from '../../../util/present.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { resolveConflictStrategy } from '../transfer/planning/conflictNames.ts';

/** Checks a request and answers the record of its queued task. */
export function createTransferSnapshot(
  terminals: TerminalService,
  request: FileTransferRequest,
): FileTransferTaskSnapshot {
  // The request is checked at run time because its declared type does not prove what a caller
  // really sent.
  if (!Array.isArray(request.sourcePaths)) throw new Error('sourcePaths must be an array.');
  // Blanks may end a name: without them a move would take another file. The plan drops those that do not.
  const sourcePaths = request.sourcePaths.filter((path) => trimmedText(path) !== '');
  if (sourcePaths.length === 0) throw new Error('sourcePaths must contain at least one path.');
  if (typeof request.targetDirPath !== 'string') throw new Error('targetDirPath must be a string.');
  const targetDirPath = request.targetDirPath.trim();
  if (!targetDirPath) throw new Error('targetDirPath must not be empty.');

  // Both tabs must be ready before their machines are identified, so a tab that is still
  // connecting is reported as that and not as one without transfer support.
  const sourceName = findReadyTabName(terminals, request.sourceTerminalId);
  const targetName = findReadyTabName(terminals, request.targetTerminalId);
  const sourceMachineIdentity = identifyMachine(terminals, request.sourceTerminalId, 'Source');
  const targetMachineIdentity = identifyMachine(terminals, request.targetTerminalId, 'Target');
  // Only a literal true demands two machines; otherwise two tabs of one machine may be used.
  // Neither identity can be empty here, so two unidentified machines never count as the same.
  if (request.requireDistinctMachine === true && sourceMachineIdentity === targetMachineIdentity) {
    throw new Error('File transfer tool requires two terminal tabs on different machines.');
  }

  const now = Date.now();
  // Any mode other than 'move' becomes a copy, which is the choice that keeps the sources. A blank
  // transferId is replaced by a fresh id.
  return {
    id: trimmedText(request.transferId) || `fs-transfer:${randomUUID()}`,
    origin: request.origin,
    mode: request.mode === 'move' ? 'move' : 'copy',
    sourceTerminalId: request.sourceTerminalId,
    sourceTerminalName: sourceName,
    sourceMachineIdentity,
    sourcePaths,
    targetTerminalId: request.targetTerminalId,
    targetTerminalName: targetName,
    targetMachineIdentity,
    targetDirPath,
    itemNames: sourcePaths.map(basenameFromPath),
    conflictStrategy: resolveConflictStrategy(request.conflictStrategy, request.overwrite),
    status: 'queued',
    bytesDone: 0,
    totalBytes: 0,
    transferredFiles: 0,
    totalFiles: 0,
    percent: 0,
    message: 'Transfer queued.',
    errorMessage: null,
    cancelRequested: false,
    createdAt: now,
    updatedAt: now,
    ...present({
      sessionId: request.sessionId || undefined,
      agentRunId: request.agentRunId || undefined,
      toolMessageId: request.toolMessageId || undefined,
    }),
  };
}

function findReadyTabName(terminals: TerminalService, terminalId: string): string {
  const tab = terminals.getDisplayTerminals().find(({ id }) => id === terminalId);
  if (!tab) throw new Error(`Terminal ${terminalId} not found`);
  const name = tab.title || tab.id;
  if (tab.runtimeState === 'initializing') throw new Error(`${name} is still connecting`);
  // The connecting state has to be tested before this line, which would otherwise call such a tab
  // disconnected.
  if (tab.runtimeState !== 'ready') throw new Error(`${name} is disconnected`);
  return name;
}

function identifyMachine(terminals: TerminalService, terminalId: string, side: 'Source' | 'Target'): string {
  const identity = terminals.getTransferMachineIdentity(terminalId);
  if (!identity) throw new Error(`${side} terminal does not support filesystem transfers: ${terminalId}`);
  return identity;
}

/** The last name of a path of any machine; a root is its own name. */
function basenameFromPath(path: string): string {
  // '/srv/logs/' loses its last slash and gives 'logs'; '/' is stripped to nothing and falls back
  // to the path itself.
  return (
    path
      .replace(/[/\\]+$/, '')
      .split(/[/\\]/)
      .at(-1) || path
  );
}
