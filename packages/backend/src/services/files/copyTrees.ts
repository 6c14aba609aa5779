import { forEachUntilFailure } from '../../util/forEachUntilFailure.ts';
import type { FileStat } from '../terminal/TerminalBackend.ts';
import type { FileCopier } from './FileCopier.ts';
import { joinPathForOs } from './osPaths.ts';
import type { PlanOptions, TransferRootPlan } from './planTransfer.ts';
import type { TransferNode } from './scanTree.ts';
import type { TransferProgress } from './TransferProgress.ts';

/**
 * A small file costs round trips rather than bytes, so several are under way at once; a large one fills the line by
 * itself.
 */
const SMALL_FILE_BYTES = 1024 * 1024;
const SMALL_FILES_AT_ONCE = 8;
const DIRECTORIES_AT_ONCE = 8;

const NOTHING: FileStat = { exists: false, isDirectory: false };

interface Entry {
  node: TransferNode;
  targetPath: string;
  /** False below a directory that the transfer itself has made. */
  mayExist: boolean;
}

/** Makes the directories of the planned trees, merging into those that exist, and then copies the files. */
export async function copyTrees(
  roots: readonly TransferRootPlan[],
  options: PlanOptions,
  copier: FileCopier,
  progress: TransferProgress,
): Promise<void> {
  const { terminals, target, cancellation } = options;
  const statExisting = async ({ targetPath, mayExist }: Entry) =>
    mayExist ? terminals.statFile(target.terminalId, targetPath) : NOTHING;
  const small: Entry[] = [];
  const large: Entry[] = [];

  let level: Entry[] = roots.map(({ node, targetPath, targetAlreadyExisted }) => ({
    node,
    targetPath,
    mayExist: targetAlreadyExisted,
  }));
  while (level.length > 0) {
    const directories: Entry[] = [];
    for (const entry of level) {
      if (entry.node.isDirectory) directories.push(entry);
      else (entry.node.size <= SMALL_FILE_BYTES ? small : large).push(entry);
    }
    level = [];
    await forEachUntilFailure(directories, DIRECTORIES_AT_ONCE, async (entry) => {
      cancellation.check();
      const { node, targetPath } = entry;
      const existing = await statExisting(entry);
      if (existing.exists && !existing.isDirectory) await terminals.deletePath(target.terminalId, targetPath);
      if (!existing.isDirectory) await terminals.createDirectory(target.terminalId, targetPath);
      for (const child of node.children) {
        const childPath = joinPathForOs(targetPath, child.name, target.os);
        level.push({ node: child, targetPath: childPath, mayExist: existing.isDirectory });
      }
    });
  }

  const copyFile = async (entry: Entry) => {
    cancellation.check();
    await copier.copy(entry.node, entry.targetPath, await statExisting(entry), progress.startFile());
    progress.finishFile();
  };
  await forEachUntilFailure(small, SMALL_FILES_AT_ONCE, copyFile);
  for (const entry of large) await copyFile(entry);
}
