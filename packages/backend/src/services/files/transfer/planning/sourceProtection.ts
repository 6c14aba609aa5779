import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import {
  isSameOrDescendantPath,
  joinPathForOs,
  normalizePathForCompare,
  parentPathForOs,
} from '../../osPaths.ts';
import { isOneDirectory, isVisibleFrom, type TransferSide } from '../transferSides.ts';
import { listEntries } from './listEntries.ts';
import type { TransferNode } from './scanTree.ts';
import type { PlanOptions, TransferRootPlan } from './TransferPlan.ts';

/**
 * Fails when overwriting would replace a file or a directory that the same batch still has to read. Directories that
 * only hold sources may be merged into.
 */
export function refuseToReplaceSources(
  roots: readonly TransferRootPlan[],
  targetDirectory: string,
  os: RemoteOs | undefined,
): void {
  const touches = ({ node }: TransferRootPlan) =>
    isSameOrDescendantPath(node.sourcePath, targetDirectory, os) ||
    isSameOrDescendantPath(targetDirectory, node.sourcePath, os);
  if (!roots.some((root) => root.targetAlreadyExisted) || !roots.some(touches)) return;

  const sources = new Map<string, 'file' | 'directory'>();
  for (const { node } of roots) {
    for (const path of ancestorsOf(normalizePathForCompare(node.sourcePath, os))) {
      sources.set(path, 'directory');
    }
  }
  const addTree = (node: TransferNode) => {
    sources.set(normalizePathForCompare(node.sourcePath, os), node.isDirectory ? 'directory' : 'file');
    node.children.forEach(addTree);
  };
  for (const { node } of roots) addTree(node);

  const checkTree = (node: TransferNode, targetPath: string) => {
    const source = sources.get(normalizePathForCompare(targetPath, os));
    if (source && !(source === 'directory' && node.isDirectory)) {
      throw new Error(`Cannot replace a source of the same transfer: ${targetPath}`);
    }
    for (const child of node.children) checkTree(child, joinPathForOs(targetPath, child.name, os));
  };
  for (const { node, targetPath } of roots) checkTree(node, targetPath);
}

function* ancestorsOf(path: string): Generator<string> {
  for (let end = path.length; end > 0; ) {
    end = Math.max(path.lastIndexOf('/', end - 1), path.lastIndexOf('\\', end - 1));
    if (end > 0) yield path.slice(0, end);
  }
}

/**
 * Fails when a move would replace an entry that may be its own source, seen under another path or address: the source
 * is removed in the end, and its copy with it.
 */
export async function refuseToMoveOntoSources(
  roots: readonly TransferRootPlan[],
  { terminals, source, target, targetDirectory, isShared }: PlanOptions,
): Promise<void> {
  const nodes = roots.filter((root) => root.targetAlreadyExisted).map(({ node }) => node);
  if (nodes.length === 0) return;
  const byParent = new Map(nodes.map((node) => [parentPathForOs(node.sourcePath, source.os), node]));
  for (const [parent, { sourcePath }] of byParent) {
    if (await isOneDirectory(terminals, [source, parent], [target, targetDirectory])) {
      throw new Error(`Source and target are identical: ${sourcePath}`);
    }
  }
  const link = await findLinkedTarget(terminals, target, nodes, targetDirectory);
  if (link && (isShared || (await isVisibleFrom(terminals, source, target, targetDirectory)))) {
    throw new Error(`Cannot move an entry onto a link: ${link}`);
  }
}

/** The first link in the place of one of the entries or of one below them; it may lead anywhere on its machine. */
async function findLinkedTarget(
  terminals: TerminalService,
  target: TransferSide,
  nodes: readonly TransferNode[],
  directory: string,
): Promise<string | undefined> {
  const entries = await listEntries(terminals, target.terminalId, directory);
  const existing = new Map(entries.map((entry) => [entry.name, entry]));
  for (const node of nodes) {
    const entry = existing.get(node.name);
    const path = joinPathForOs(directory, node.name, target.os);
    if (entry?.isSymbolicLink) return path;
    if (!entry?.isDirectory || !node.isDirectory) continue;
    const link = await findLinkedTarget(terminals, target, node.children, path);
    if (link) return link;
  }
  return undefined;
}

/** Deeper than directories are nested in practice; above the root there is the root again. */
const MAX_LEVELS_ABOVE = 32;

/**
 * Fails when a directory that is to make room for a file holds a source, under whatever path or address: a trial file
 * in it then shows in a directory of the sources, or in one above them.
 */
export async function refuseToRemoveSources(
  roots: readonly TransferRootPlan[],
  options: PlanOptions,
): Promise<void> {
  const { terminals, source, target, targetDirectory } = options;
  const replacing = roots.filter((root) => root.targetAlreadyExisted).map(({ node }) => node);
  for await (const doomed of findReplacedDirectories(options, replacing, targetDirectory)) {
    const places = new Set(roots.flatMap(({ node }) => [...directoriesAround(node, source.os)]));
    if (await isOneDirectory(terminals, [target, doomed], [source, ...places])) {
      throw new Error(`Cannot replace a source of the same transfer: ${doomed}`);
    }
  }
}

async function* findReplacedDirectories(
  options: PlanOptions,
  nodes: readonly TransferNode[],
  directory: string,
): AsyncGenerator<string> {
  if (nodes.length === 0) return;
  const { terminals, target } = options;
  const entries = await listEntries(terminals, target.terminalId, directory);
  const existing = new Map(entries.map((entry) => [entry.name, entry]));
  for (const node of nodes) {
    const entry = existing.get(node.name);
    const path = joinPathForOs(directory, node.name, target.os);
    if (!node.isDirectory) {
      if (entry?.isDirectory) yield path;
    } else if (
      entry?.isDirectory ||
      (entry?.isSymbolicLink && (await terminals.statFile(target.terminalId, path)).isDirectory)
    ) {
      yield* findReplacedDirectories(options, node.children, path);
    }
  }
}

/** The directories of a source and those above it, as its machine finds them behind any link. */
function* directoriesAround(root: TransferNode, os: RemoteOs | undefined): Generator<string> {
  let above = root.isDirectory ? root.sourcePath : parentPathForOs(root.sourcePath, os);
  for (let level = 0; level < MAX_LEVELS_ABOVE; level++) {
    yield above;
    above = joinPathForOs(above, '..', os);
  }
  const nodes = [root];
  for (const { children } of nodes) {
    for (const child of children.filter(({ isDirectory }) => isDirectory)) {
      nodes.push(child);
      yield child.sourcePath;
    }
  }
}
