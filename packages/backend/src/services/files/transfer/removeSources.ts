import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { forEachUntilFailure } from '../../../util/async/forEachUntilFailure.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { scanOptions } from './planning/planTransfer.ts';
import { buildTransferNode, type TransferNode } from './planning/scanTree.ts';
import type { PlanOptions, TransferRootPlan } from './planning/TransferPlan.ts';
import { REQUESTS_AT_ONCE, type TransferSide } from './transferSides.ts';

/** Ends a move. Nothing is removed when any source is no longer what was copied. */
export async function removeSources(roots: readonly TransferRootPlan[], options: PlanOptions): Promise<void> {
  const { terminals, source, cancellation } = options;
  const scan = scanOptions(options);
  for (const { node } of roots) {
    const { root: current, omittedPaths } = await buildTransferNode(node.sourcePath, scan);
    if (omittedPaths.length > 0 || !isUnchanged(node, current)) {
      throw new Error(
        `Everything was copied, but the sources were kept, because one changed: ${node.sourcePath}`,
      );
    }
  }
  cancellation.check();
  for (const { node } of roots) {
    await removeTree(terminals, source, node).catch((error) => {
      throw new Error(
        `Everything was copied, but ${node.sourcePath} could not be removed: ${messageOf(error)}`,
        { cause: error },
      );
    });
  }
}

function isUnchanged(before: TransferNode, now: TransferNode): boolean {
  return (
    before.name === now.name &&
    before.isDirectory === now.isDirectory &&
    before.isLink === now.isLink &&
    before.size === now.size &&
    before.modifiedAt === now.modifiedAt &&
    before.children.length === now.children.length &&
    before.children.every((child, index) => isUnchanged(child, now.children[index]!))
  );
}

/** Removes what was copied and nothing else: a directory that holds more stays, and the move fails. */
async function removeTree(
  terminals: TerminalService,
  { terminalId }: TransferSide,
  root: TransferNode,
): Promise<void> {
  const levels = [[root]];
  for (const level of levels) {
    const below = level.flatMap(({ isLink, children }) => (isLink ? [] : children));
    if (below.length > 0) levels.push(below);
  }
  for (const level of levels.reverse()) {
    await forEachUntilFailure(level, REQUESTS_AT_ONCE, (node) =>
      terminals.deletePath(terminalId, node.sourcePath),
    );
  }
}
