import { forEachUntilFailure } from '../../util/forEachUntilFailure.ts';
import type { TerminalService } from '../TerminalService.ts';
import { siblingPathForOs } from './osPaths.ts';
import { type PlanOptions, scanOptions, type TransferRootPlan } from './planTransfer.ts';
import { buildTransferNode, type TransferNode } from './scanTree.ts';
import { isSeenTwice } from './sourceProtection.ts';
import type { TransferSide } from './transferSides.ts';

const REMOVALS_AT_ONCE = 8;

/** Ends a move. Nothing is removed when any source is no longer what was copied. */
export async function removeSources(roots: readonly TransferRootPlan[], options: PlanOptions): Promise<void> {
  const { terminals, source, target, cancellation } = options;
  for (const root of roots) {
    const { sourcePath } = root.node;
    // The addresses of two tabs never prove that they lead to different machines.
    if (root.targetAlreadyExisted && (await isSeenTwice(terminals, root, source, target))) {
      throw new Error(`Source and target are identical: ${sourcePath}`);
    }
    const { root: current } = await buildTransferNode(sourcePath, scanOptions(options));
    if (!isUnchanged(root.node, current)) {
      throw new Error(`Everything was copied, but the sources were kept, because one changed: ${sourcePath}`);
    }
  }
  cancellation.check();
  for (const { node } of roots) {
    await removeRoot(terminals, source, node).catch((error) => {
      const reason = error instanceof Error ? error.message : String(error);
      throw new Error(`Everything was copied, but ${node.sourcePath} could not be removed: ${reason}`, {
        cause: error,
      });
    });
  }
}

function isUnchanged(before: TransferNode, now: TransferNode): boolean {
  return (
    before.name === now.name &&
    before.isDirectory === now.isDirectory &&
    before.size === now.size &&
    before.modifiedAt === now.modifiedAt &&
    before.children.length === now.children.length &&
    before.children.every((child, index) => isUnchanged(child, now.children[index]!))
  );
}

async function removeRoot(
  terminals: TerminalService,
  source: TransferSide,
  node: TransferNode,
): Promise<void> {
  if (await isRealDirectory(terminals, source, node)) await removeTree(terminals, source.terminalId, node);
  else await terminals.deletePath(source.terminalId, node.sourcePath, { recursive: true });
}

/** A source may be a link to a directory, whose content belongs to others. */
async function isRealDirectory(
  terminals: TerminalService,
  { terminalId, os }: TransferSide,
  { isDirectory, sourcePath, name }: TransferNode,
): Promise<boolean> {
  if (!isDirectory) return false;
  const parent = siblingPathForOs(sourcePath, '', os) || '.';
  const { entries } = await terminals.listDirectory(terminalId, parent);
  return entries.some((entry) => entry.name === name && entry.isDirectory);
}

/** Removes what was copied and nothing else: a directory that holds more stays, and the move fails. */
async function removeTree(terminals: TerminalService, terminalId: string, node: TransferNode): Promise<void> {
  const files = node.children.filter((child) => !child.isDirectory);
  await forEachUntilFailure(files, REMOVALS_AT_ONCE, (file) =>
    terminals.deletePath(terminalId, file.sourcePath),
  );
  for (const child of node.children) {
    if (child.isDirectory) await removeTree(terminals, terminalId, child);
  }
  await terminals.deletePath(terminalId, node.sourcePath);
}
