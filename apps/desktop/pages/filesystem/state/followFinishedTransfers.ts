import type { FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { reaction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import { parentPath } from '../rules/paths.ts';
import { isTransferFinished } from '../rules/transferPanelModel.ts';
import type { TabListings } from './TabListings.ts';

/** Tells a panel's tabs of each transfer that ends from now on, whoever started it. Answers the way to stop. */
export function followFinishedTransfers(store: AppStore, listings: TabListings): () => void {
  const since = Date.now();
  return reaction(
    () => store.fileTransferTasks,
    (tasks, before) => {
      for (const task of Object.values(tasks)) {
        // A window that starts is sent the tasks of the last quarter of an hour.
        const hasJustEnded = task.status !== before[task.id]?.status && task.updatedAt >= since;
        if (hasJustEnded && isTransferFinished(task)) announce(store, listings, task);
      }
    },
  );
}

function announce(store: AppStore, listings: TabListings, task: FileTransferTaskSnapshot): void {
  const t = store.i18n.t.filesystem;
  const { status, mode, targetTerminalId: target } = task;
  if (status === 'cancelled') listings.updateTabState(target, { statusMessage: t.transferCancelled });
  if (status === 'error') listings.showFailure(target, task.errorMessage || task.message || t.transferFailed);
  if (status === 'success') {
    const done = (mode === 'move' ? t.filesMoved : t.filesCopied)(task.transferredFiles);
    listings.showStatus(target, task.notice ? `${done} ${task.notice}` : done);
  }

  // What was done before a cancel or a failure stays done.
  const keepsMessages = status !== 'success';
  listings.scheduleDirectoryReload(target, task.targetDirPath, keepsMessages);
  if (mode !== 'move') return;
  const sourceDirPath = parentPath(task.sourcePaths[0]) ?? '.';
  listings.scheduleDirectoryReload(task.sourceTerminalId, sourceDirPath, keepsMessages);
  if (status === 'success' && holdsSourcesOf(store, task)) store.clearFileSystemClipboard();
}

function holdsSourcesOf(
  { fileSystemClipboard: clipboard }: AppStore,
  task: FileTransferTaskSnapshot,
): boolean {
  const moved = new Set(task.sourcePaths);
  return (
    clipboard?.sourceTerminalId === task.sourceTerminalId &&
    clipboard.sourcePaths.every((path) => moved.has(path))
  );
}
