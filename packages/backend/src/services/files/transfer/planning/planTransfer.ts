import { refuseWindowsName } from '../../../../util/disk/refuseWindowsName.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { isSameOrDescendantPath, joinPathForOs, normalizePathForCompare, pathsEqual } from '../../osPaths.ts';
import { isOneLogin, type TransferSide } from '../transferSides.ts';
import { namesToTry } from './conflictNames.ts';
import { createEntryFinder } from './listEntries.ts';
import { refuseToMoveOmitted } from './omittedEntries.ts';
import { refuseToMergeNames } from './refuseToMergeNames.ts';
import { buildTransferNode, type ScanOptions } from './scanTree.ts';
import {
  refuseToMoveOntoSources,
  refuseToRemoveSources,
  refuseToReplaceSources,
} from './sourceProtection.ts';
import type { PlanOptions, TransferPlan, TransferRootPlan } from './TransferPlan.ts';

/** Scans every source and chooses every target name; a batch that cannot be done whole fails here, untouched. */
export async function planTransfer(
  sourcePaths: readonly string[],
  options: PlanOptions,
): Promise<TransferPlan> {
  const { terminals, source, target, targetDirectory, isShared, mode, strategy, cancellation } = options;
  const scan = scanOptions(options);
  const compareOs = source.os ?? target.os;
  const seen = new Set<string>();
  const plan: TransferPlan = { roots: [], omittedPaths: [] };

  for (const requestedPath of sourcePaths) {
    const sourcePath = await cancellation.awaitWithCancellation(() =>
      resolveSourcePath(terminals, source, requestedPath),
    );
    const sourceKey = normalizePathForCompare(sourcePath, source.os);
    if (seen.has(sourceKey)) continue;
    seen.add(sourceKey);

    const { root: node, omittedPaths } = await buildTransferNode(sourcePath, scan);
    // Within one machine they may go along under new names.
    if (mode === 'move' && !isOneLogin(terminals, source, target)) refuseToMoveOmitted(omittedPaths);

    if (isShared && pathsEqual(sourcePath, childPath(targetDirectory, node.name, target), compareOs)) {
      if (mode === 'move') continue;
      if (strategy !== 'rename') throw new Error(`Source and target are identical: ${sourcePath}`);
    }
    const isMovedDirectory = mode === 'move' && node.isDirectory;
    if (isShared && isMovedDirectory && isSameOrDescendantPath(targetDirectory, sourcePath, compareOs)) {
      throw new Error(`Cannot move directory into itself or a descendant: ${sourcePath}`);
    }

    plan.roots.push({ node, ...(await resolveTransferTargetPath(node.name, options)) });
    plan.omittedPaths = plan.omittedPaths.concat(omittedPaths);
  }
  if (isShared && strategy === 'overwrite') refuseToReplaceSources(plan.roots, targetDirectory, compareOs);
  await refuseToMergeNames(plan.roots, options);
  await refuseToRemoveSources(plan.roots, options);
  if (mode === 'move') await refuseToMoveOntoSources(plan.roots, options);
  return plan;
}

/** How the source tab of a transfer is scanned: a name that the target would read as a path, or cannot have, is refused. */
export function scanOptions({ terminals, source, target, mode, cancellation }: PlanOptions): ScanOptions {
  // Only Unix takes a backslash for a letter like others.
  const separators = target.os === 'unix' ? /\// : /[/\\]/;
  const isValidName = (name: string) => {
    if (['', '.', '..'].includes(name) || separators.test(name)) return false;
    if (target.os === 'windows') refuseWindowsName(name);
    return true;
  };
  const findEntry = mode === 'move' ? createEntryFinder(terminals, source) : undefined;
  return { terminals, source, cancellation, isValidName, findEntry };
}

/** Blanks around a path are slips of typing, unless an entry is really called that. */
async function resolveSourcePath(
  terminals: TerminalService,
  { terminalId }: TransferSide,
  requestedPath: string,
): Promise<string> {
  const trimmed = requestedPath.trim();
  const isExact = requestedPath === trimmed || (await terminals.statFile(terminalId, requestedPath)).exists;
  return terminals.resolvePathForFileSystem(terminalId, isExact ? requestedPath : trimmed);
}

/** Chooses the place of a source and claims it, so that no other transfer takes it meanwhile. */
async function resolveTransferTargetPath(
  name: string,
  { terminals, target, targetDirectory, strategy, claims, cancellation }: PlanOptions,
): Promise<Omit<TransferRootPlan, 'node'>> {
  const exists = async (path: string) => {
    const status = await cancellation.awaitWithCancellation(() =>
      terminals.statFile(target.terminalId, path),
    );
    return status.exists;
  };

  if (strategy === 'rename') {
    for (const candidate of namesToTry(name)) {
      const targetPath = childPath(targetDirectory, candidate, target);
      if (claims.isTaken(targetPath) || (await exists(targetPath)) || !claims.take(targetPath)) continue;
      return { targetPath, targetAlreadyExisted: false };
    }
    throw new Error(`Unable to find an available duplicate name for: ${name}`);
  }

  const targetPath = childPath(targetDirectory, name, target);
  if (claims.isOwn(targetPath)) throw new Error(`Duplicate target path in transfer batch: ${targetPath}`);
  const targetAlreadyExisted = await exists(targetPath);
  if (targetAlreadyExisted && strategy === 'error') {
    throw new Error(`Target path already exists: ${targetPath}`);
  }
  if (!claims.take(targetPath)) {
    throw new Error(`Another transfer is writing to the target path: ${targetPath}`);
  }
  return { targetPath, targetAlreadyExisted };
}

/** A name that begins with a tilde stays a name, also where the directory's own path is not known. */
function childPath(directory: string, name: string, { os }: TransferSide): string {
  const path = joinPathForOs(directory, name, os);
  return path.startsWith('~') ? `./${path}` : path;
}
