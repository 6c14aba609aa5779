import { randomUUID } from 'node:crypto';
import type { RemoteOs } from '@tovrel/shared/terminals.ts';
import type { TerminalService } from '../TerminalService.ts';
import {
  isSameOrDescendantPath,
  joinPathForOs,
  normalizePathForCompare,
  siblingPathForOs,
} from './osPaths.ts';
import type { TransferRootPlan } from './planTransfer.ts';
import type { TransferNode } from './scanTree.ts';
import type { TransferSide } from './transferSides.ts';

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
 * Fails when a directory that a move merges into holds a link in the place of an entry. The link may lead to the source
 * itself, which would be gone after the move.
 */
export async function refuseLinkedTargets(
  terminals: TerminalService,
  target: TransferSide,
  node: TransferNode,
  targetPath: string,
): Promise<void> {
  if (!node.isDirectory) return;
  const { entries } = await terminals.listDirectory(target.terminalId, targetPath);
  const existing = new Map(entries.map((entry) => [entry.name, entry]));
  for (const child of node.children) {
    const entry = existing.get(child.name);
    const path = joinPathForOs(targetPath, child.name, target.os);
    if (entry?.isSymbolicLink) throw new Error(`Cannot move an entry onto a link: ${path}`);
    if (entry?.isDirectory) await refuseLinkedTargets(terminals, target, child, path);
  }
}

/**
 * Whether the source and its copy are one entry seen under two paths, as through a link to a directory: then the copy
 * goes away together with the source.
 */
export async function isSeenTwice(
  terminals: TerminalService,
  { node, targetPath }: TransferRootPlan,
  source: TransferSide,
  target: TransferSide,
): Promise<boolean> {
  const beside = (name: string) => siblingPathForOs(node.sourcePath, name, source.os);
  const place = beside(node.name);
  const aside = beside(`.${randomUUID().slice(0, 8)}.moving`);
  await terminals.renamePath(source.terminalId, place, aside);
  try {
    return !(await terminals.statFile(target.terminalId, targetPath)).exists;
  } finally {
    await terminals.renamePath(source.terminalId, aside, place);
  }
}
