import { joinPathForOs } from '../../osPaths.ts';
import type { TransferSide } from '../transferSides.ts';
import type { TransferNode } from './scanTree.ts';
import type { TransferRootPlan } from './TransferPlan.ts';

/** Every place to which a transfer writes, without those in the directories that it makes itself. */
export function listTargets(roots: readonly TransferRootPlan[], { os }: TransferSide): string[] {
  const listTree = (node: TransferNode, path: string): string[] => [
    path,
    ...node.children.flatMap((child) => listTree(child, joinPathForOs(path, child.name, os))),
  ];
  return roots.flatMap(({ node, targetPath, targetAlreadyExisted }) =>
    targetAlreadyExisted ? listTree(node, targetPath) : [targetPath],
  );
}
