import type {
  ConflictStrategy,
  FileTransferProgress,
  FileTransferResult,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { mapConcurrently } from '../../../util/async/mapConcurrently.ts';
import { present } from '../../../util/present.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { normalizeChunkSize } from '../byteLimits.ts';
import { copyTrees } from './copying/copyTrees.ts';
import { FileCopier } from './copying/FileCopier.ts';
import { resolveConflictStrategy } from './planning/conflictNames.ts';
import { listTargets } from './planning/listTargets.ts';
import { describeOmitted, refuseToMoveOmitted } from './planning/omittedEntries.ts';
import { planTransfer } from './planning/planTransfer.ts';
import { TargetClaims } from './planning/TargetClaims.ts';
import type { PlanOptions } from './planning/TransferPlan.ts';
import { removeSources } from './removeSources.ts';
import { renameSources } from './renameSources.ts';
import { syncTarget } from './syncTarget.ts';
import { TransferProgress } from './TransferProgress.ts';
import {
  createTransferCancelledError,
  isAbortLikeError,
  isFileSystemTransferCancelledError,
  TransferCancellation,
} from './transferCancellation.ts';
import { describeSide, REQUESTS_AT_ONCE, sharesFileSystem } from './transferSides.ts';

export interface FileTransferOptions {
  /** "move" removes the sources once everything has been copied; anything else copies. */
  mode?: string;
  conflictStrategy?: ConflictStrategy;
  /** Without a strategy: true replaces what is there. */
  overwrite?: boolean;
  chunkSize?: number;
  /** Comes back in every report. */
  transferId?: string;
  signal?: AbortSignal;
  onProgress?: (progress: FileTransferProgress) => void;
  /** For each source that a move has given another path of the same file system. */
  onMoved?: (sourcePath: string, targetPath: string) => void;
  /** Fails when the transfer must not write there; then nothing is copied. */
  checkTarget?: (targetPath: string) => Promise<void>;
}

export interface TransferPlaces {
  sourceTerminalId: string;
  sourcePaths: readonly string[];
  targetTerminalId: string;
  targetDirPath: string;
}

type Connection = Omit<PlanOptions, 'mode' | 'strategy' | 'claims'>;

/**
 * Plans the whole batch, copies entry after entry, and for a move then removes the sources. `claimedTargets` holds what
 * the running transfers will write to.
 */
export async function transferEntries(
  terminals: TerminalService,
  claimedTargets: Set<string>,
  places: TransferPlaces,
  options: FileTransferOptions,
): Promise<FileTransferResult> {
  const mode = options.mode === 'move' ? 'move' : 'copy';
  const cancellation = new TransferCancellation(options.signal);
  const sourcePaths = places.sourcePaths.filter((path) => typeof path === 'string' && path.trim() !== '');
  if (sourcePaths.length === 0) throw new Error('sourcePaths must contain at least one path.');

  const connection = await connect(terminals, places, cancellation);
  const { target } = connection;
  const machine = terminals.getTransferMachineIdentity(target.terminalId) ?? target.terminalId;
  const claims = new TargetClaims(claimedTargets, machine, target.os);
  const strategy = resolveConflictStrategy(options.conflictStrategy, options.overwrite);
  try {
    return await transfer(sourcePaths, { ...connection, mode, strategy, claims }, options);
  } finally {
    claims.release();
  }
}

async function transfer(
  sourcePaths: readonly string[],
  planOptions: PlanOptions,
  { transferId, signal, chunkSize, onProgress, onMoved, checkTarget }: FileTransferOptions,
): Promise<FileTransferResult> {
  const { mode } = planOptions;
  const { roots, omittedPaths } = await planTransfer(sourcePaths, planOptions);
  if (checkTarget)
    await mapConcurrently(listTargets(roots, planOptions.target), REQUESTS_AT_ONCE, checkTarget);
  if (roots.length === 0) return { mode, totalBytes: 0, transferredFiles: 0, totalFiles: 0 };

  const totalBytes = roots.reduce((sum, { node }) => sum + node.size, 0);
  const totalFiles = roots.reduce((sum, { node }) => sum + node.fileCount, 0);
  const progress = new TransferProgress({ transferId, mode, totalBytes, totalFiles }, onProgress);
  try {
    progress.report();
    const isRenamed = mode === 'move' && (await renameSources(roots, planOptions));
    if (isRenamed) {
      progress.finishAll();
    } else {
      if (mode === 'move') refuseToMoveOmitted(omittedPaths);
      const copier = new FileCopier({ ...planOptions, chunkSize: normalizeChunkSize(chunkSize) });
      await syncTarget(planOptions, await copyTrees(roots, planOptions, copier, progress));
      if (mode === 'move') await removeSources(roots, planOptions);
    }
    if (mode === 'move' && planOptions.isShared) {
      for (const { node, targetPath } of roots) onMoved?.(node.sourcePath, targetPath);
    }
    progress.report(true);
    return present({ ...progress.result, notice: isRenamed ? undefined : describeOmitted(omittedPaths) });
  } catch (error) {
    const isCancelled =
      signal?.aborted || isAbortLikeError(error) || isFileSystemTransferCancelledError(error);
    throw isCancelled ? createTransferCancelledError() : error;
  }
}

async function connect(
  terminals: TerminalService,
  { sourceTerminalId, targetTerminalId, targetDirPath }: TransferPlaces,
  cancellation: TransferCancellation,
): Promise<Connection> {
  const { isDirectory } = await cancellation.awaitWithCancellation(() =>
    terminals.statFile(targetTerminalId, targetDirPath),
  );
  if (!isDirectory) throw new Error(`Target directory does not exist: ${targetDirPath}`);
  const targetDirectory = await cancellation.awaitWithCancellation(() =>
    terminals.resolvePathForFileSystem(targetTerminalId, targetDirPath),
  );
  const source = describeSide(terminals, sourceTerminalId);
  const target = describeSide(terminals, targetTerminalId);
  const isShared = await cancellation.awaitWithCancellation(() =>
    sharesFileSystem(terminals, source, target, targetDirectory),
  );
  return { terminals, source, target, targetDirectory, isShared, cancellation };
}
