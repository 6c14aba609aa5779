import type { ConflictStrategy, FileTransferMode } from '@tovrel/shared/fileTransfers.ts';
import type { TerminalService } from '../TerminalService.ts';
import { duplicateNames } from './conflictNames.ts';
import { isSameOrDescendantPath, joinPathForOs, normalizePathForCompare, pathsEqual } from './osPaths.ts';
import { buildTransferNode, type ScanOptions, type TransferNode } from './scanTree.ts';
import { refuseLinkedTargets, refuseToReplaceSources } from './sourceProtection.ts';
import type { TransferCancellation } from './transferCancellation.ts';
import type { TransferSide } from './transferSides.ts';

/** One source with the place that it will take. */
export interface TransferRootPlan {
  node: TransferNode;
  targetPath: string;
  targetAlreadyExisted: boolean;
}

export interface TransferPlan {
  roots: TransferRootPlan[];
  /** Links that a copy leaves out. */
  omittedLinks: string[];
}

export interface PlanOptions {
  terminals: TerminalService;
  source: TransferSide;
  target: TransferSide;
  /** Resolved for the target tab. */
  targetDirectory: string;
  /** Whether both tabs see the same files under the same paths. */
  isShared: boolean;
  mode: FileTransferMode;
  strategy: ConflictStrategy;
  cancellation: TransferCancellation;
}

/** Scans every source and chooses every target name; a batch that cannot be done whole fails here, untouched. */
export async function planTransfer(
  sourcePaths: readonly string[],
  options: PlanOptions,
): Promise<TransferPlan> {
  const { terminals, source, target, targetDirectory, isShared, mode, strategy, cancellation } = options;
  const scan = scanOptions(options);
  const compareOs = source.os ?? target.os;
  const seen = new Set<string>();
  const reserved = new Set<string>();
  const plan: TransferPlan = { roots: [], omittedLinks: [] };

  for (const requestedPath of sourcePaths) {
    const sourcePath = await cancellation.awaitWithCancellation(() =>
      resolveSourcePath(terminals, source, requestedPath),
    );
    const sourceKey = normalizePathForCompare(sourcePath, source.os);
    if (seen.has(sourceKey)) continue;
    seen.add(sourceKey);

    const { root: node, omittedLinks } = await buildTransferNode(sourcePath, scan);
    if (mode === 'move' && omittedLinks.length > 0) {
      throw new Error(`Cannot move a link that leads to a directory or to nothing: ${omittedLinks[0]}`);
    }

    const initialTarget = childPath(targetDirectory, node.name, target);
    if (isShared && pathsEqual(sourcePath, initialTarget, compareOs)) {
      if (mode === 'move') continue;
      if (strategy !== 'rename') throw new Error(`Source and target are identical: ${sourcePath}`);
    }
    const isMovedDirectory = mode === 'move' && node.isDirectory;
    if (isShared && isMovedDirectory && isSameOrDescendantPath(targetDirectory, sourcePath, compareOs)) {
      throw new Error(`Cannot move directory into itself or a descendant: ${sourcePath}`);
    }

    const root = { node, ...(await resolveTransferTargetPath(node.name, initialTarget, reserved, options)) };
    reserved.add(normalizePathForCompare(root.targetPath, target.os));
    plan.roots.push(root);
    plan.omittedLinks = plan.omittedLinks.concat(omittedLinks);
  }
  if (isShared && strategy === 'overwrite') {
    refuseToReplaceSources(plan.roots, targetDirectory, compareOs);
    for (const { node, targetPath, targetAlreadyExisted } of mode === 'move' ? plan.roots : []) {
      if (targetAlreadyExisted) await refuseLinkedTargets(terminals, target, node, targetPath);
    }
  }
  return plan;
}

/** How the source tab of a transfer is scanned: a name that the target would read as a path is refused. */
export function scanOptions({
  terminals,
  source,
  target,
  cancellation,
}: Pick<PlanOptions, 'terminals' | 'source' | 'target' | 'cancellation'>): ScanOptions {
  // SSH tabs take a backslash for a slash, on either side.
  const isBackslashSeparator = target.os === 'windows' || target.type === 'ssh' || source.type === 'ssh';
  const separators = isBackslashSeparator ? /[/\\]/ : /\//;
  const isValidName = (name: string) => !['', '.', '..'].includes(name) && !separators.test(name);
  return { terminals, source, cancellation, isValidName };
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

async function resolveTransferTargetPath(
  name: string,
  initialTarget: string,
  reserved: ReadonlySet<string>,
  options: PlanOptions,
): Promise<Omit<TransferRootPlan, 'node'>> {
  const { target, targetDirectory, strategy } = options;
  const isReserved = (path: string) => reserved.has(normalizePathForCompare(path, target.os));
  const { exists } = await statTarget(initialTarget, options);

  if (strategy !== 'rename') {
    if (isReserved(initialTarget)) {
      throw new Error(`Duplicate target path in transfer batch: ${initialTarget}`);
    }
    if (exists && strategy === 'error') throw new Error(`Target path already exists: ${initialTarget}`);
    return { targetPath: initialTarget, targetAlreadyExisted: exists };
  }

  if (!exists && !isReserved(initialTarget)) {
    return { targetPath: initialTarget, targetAlreadyExisted: false };
  }
  for (const duplicateName of duplicateNames(name)) {
    const targetPath = childPath(targetDirectory, duplicateName, target);
    if (isReserved(targetPath) || (await statTarget(targetPath, options)).exists) continue;
    return { targetPath, targetAlreadyExisted: false };
  }
  throw new Error(`Unable to find an available duplicate name for: ${name}`);
}

function statTarget(path: string, { terminals, target, cancellation }: PlanOptions) {
  return cancellation.awaitWithCancellation(() => terminals.statFile(target.terminalId, path));
}

/** A name that begins with a tilde stays a name, also where the directory's own path is not known. */
function childPath(directory: string, name: string, { os }: TransferSide): string {
  const path = joinPathForOs(directory, name, os);
  return path.startsWith('~') ? `./${path}` : path;
}
