import { forEachUntilFailure } from '../../../../util/async/forEachUntilFailure.ts';
import type { FileStat } from '../../../terminal/TerminalBackend.ts';
import { joinPathForOs } from '../../osPaths.ts';
import type { TransferNode } from '../planning/scanTree.ts';
import type { PlanOptions, TransferRootPlan } from '../planning/TransferPlan.ts';
import type { TransferProgress } from '../TransferProgress.ts';
import { REQUESTS_AT_ONCE } from '../transferSides.ts';
import { type FileCopier, SMALL_FILE_BYTES } from './FileCopier.ts';

const KIB = 1024;

/**
 * A small file costs round trips rather than bytes, so many are under way at once; a large one fills the line by itself.
 * Where the bytes pass through this process, it holds 8 MiB of them at most.
 */
const SIZE_CLASSES = [
  { maxBytes: SMALL_FILE_BYTES, filesAtOnce: REQUESTS_AT_ONCE },
  { maxBytes: 1024 * KIB, filesAtOnce: 8 },
  { maxBytes: Number.POSITIVE_INFINITY, filesAtOnce: 1 },
];

const NOTHING: FileStat = { exists: false, isDirectory: false };

interface Entry {
  node: TransferNode;
  targetPath: string;
  /** False below a directory that the transfer itself has made. */
  mayExist: boolean;
}

/**
 * Makes the directories of the planned trees, merging into those that exist, and then copies the files. Answers where these
 * are.
 */
export async function copyTrees(
  roots: readonly TransferRootPlan[],
  options: PlanOptions,
  copier: FileCopier,
  progress: TransferProgress,
): Promise<string[]> {
  const { terminals, target, cancellation } = options;
  const statExisting = async ({ targetPath, mayExist }: Entry) =>
    mayExist
      ? cancellation.awaitWithCancellation(() => terminals.statFile(target.terminalId, targetPath))
      : NOTHING;
  const files: Entry[] = [];

  let level: Entry[] = roots.map(({ node, targetPath, targetAlreadyExisted }) => ({
    node,
    targetPath,
    mayExist: targetAlreadyExisted,
  }));
  while (level.length > 0) {
    const directories: Entry[] = [];
    for (const entry of level) (entry.node.isDirectory ? directories : files).push(entry);
    level = [];
    await forEachUntilFailure(directories, REQUESTS_AT_ONCE, async (entry) => {
      cancellation.check();
      const { node, targetPath } = entry;
      const existing = await statExisting(entry);
      if (existing.exists && !existing.isDirectory) await terminals.deletePath(target.terminalId, targetPath);
      // Its owner must be able to fill it.
      const mode = node.mode === undefined ? undefined : node.mode | 0o700;
      if (!existing.isDirectory) {
        await cancellation.awaitWithCancellation(() =>
          terminals.createDirectory(target.terminalId, targetPath, mode),
        );
      }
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
  const filesBySize = Map.groupBy(files, ({ node }) =>
    SIZE_CLASSES.find(({ maxBytes }) => node.size <= maxBytes),
  );
  for (const sizeClass of SIZE_CLASSES) {
    await forEachUntilFailure(filesBySize.get(sizeClass) ?? [], sizeClass.filesAtOnce, copyFile);
  }
  return files.map(({ targetPath }) => targetPath);
}
