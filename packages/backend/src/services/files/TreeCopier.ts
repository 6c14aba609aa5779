/*
 * Walks a scanned tree recursively and creates it at the target, with directories made here and
 * file contents left to the `FileCopier`. Each call checks for cancellation first, so a cancelled
 * copy stops at the next entry.
 */
import { mapConcurrently } from '../../util/mapConcurrently.ts';
import type { FileStat } from '../terminal/TerminalBackend.ts';
import type { FileCopier } from './FileCopier.ts';
import { joinPathForOs } from './osPaths.ts';
import type { PlanOptions } from './planTransfer.ts';
import type { TransferNode } from './scanTree.ts';
import type { TransferProgress } from './TransferProgress.ts';

const NOTHING: FileStat = { exists: false, isDirectory: false };
const FILES_AT_ONCE = Number(process.env.FAO ?? 1);

/** Copies scanned trees entry after entry; directories that exist are merged into. */
export class TreeCopier {
  readonly #options: PlanOptions;
  readonly #files: FileCopier;
  readonly #progress: TransferProgress;

  constructor(options: PlanOptions, files: FileCopier, progress: TransferProgress) {
    this.#options = options;
    this.#files = files;
    this.#progress = progress;
  }

  async copyTransferNode(node: TransferNode, targetPath: string, mayExist: boolean): Promise<void> {
    const { terminals, target, cancellation } = this.#options;
    cancellation.check();
    // Below a directory that was just created nothing can exist, which saves a stat for each
    // entry.
    const existing = mayExist ? await terminals.statFile(target.terminalId, targetPath) : NOTHING;
    if (!node.isDirectory) {
      await this.#files.copy(node, targetPath, existing, this.#progress.startFile());
      this.#progress.finishFile();
      return;
    }

    // A file in the way of a directory must go first, while an existing directory keeps its other
    // entries.
    if (existing.exists && !existing.isDirectory) await terminals.deletePath(target.terminalId, targetPath);
    if (!existing.isDirectory) await terminals.createDirectory(target.terminalId, targetPath);
    const copyChild = (child: TransferNode) =>
      this.copyTransferNode(child, joinPathForOs(targetPath, child.name, target.os), existing.isDirectory);
    // Subdirectories go one at a time and before the files, so `FILES_AT_ONCE` bounds the copies
    // of the whole tree and not of each directory.
    for (const child of node.children) if (child.isDirectory) await copyChild(child);
    await mapConcurrently(
      node.children.filter((c) => !c.isDirectory),
      FILES_AT_ONCE,
      copyChild,
    );
  }
}
