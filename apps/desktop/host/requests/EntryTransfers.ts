/*
 * Runs file transfers on behalf of a page, reports their progress to that page alone and lets them
 * be cancelled by id. Each run enters an AbortController in a map under its trimmed id, passes its
 * signal to the file service and removes the entry when it ends. Cancelling only aborts the
 * signal; the page's request then fails with the cancellation error.
 */
import type { FileSystemService } from '@tovrel/backend/services/files/FileSystemService.ts';
import {
  createTransferCancelledError,
  isFileSystemTransferCancelledError,
} from '@tovrel/backend/services/files/transfer/transferCancellation.ts';
import type { ArgumentsOf } from '@tovrel/shared/desktop/channels.ts';
import type { FileTransferProgress, FileTransferResult } from '@tovrel/shared/terminals/fileTransfers.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import type { ShellPage } from '../shell/DesktopShell.ts';

/** Progress is pushed when either has passed since the last push. */
const PROGRESS_STEP_MS = 120;
const PROGRESS_STEP_BYTES = 64 * 1024;

/** Transfers that a page waits for, in contrast to the queued ones. Any window may cancel one whose id it knows. */
export class EntryTransfers {
  readonly #files: Pick<FileSystemService, 'transferEntries'>;
  /**
   * Holds at most one controller an id, that of the latest run.
   */
  readonly #activeTransferAbortControllers = new Map<string, AbortController>();

  constructor(files: Pick<FileSystemService, 'transferEntries'>) {
    this.#files = files;
  }

  /** A transfer with the id of a running one cancels that. */
  async run(
    page: Pick<ShellPage, 'send'>,
    ...request: ArgumentsOf<'filesystem:transferEntries'>
  ): Promise<FileTransferResult> {
    const [sourceTerminalId, sourcePaths, targetTerminalId, targetDirPath, options = {}] = request;
    // A missing or blank id is replaced by one from the clock. The page learns it from the
    // progress messages.
    const transferId = trimmedText(options.transferId) || `fs-transfer:${Date.now()}`;
    // Spread last into every progress message, so these values win over fields of the same name.
    const places = { transferId, sourceTerminalId, sourcePaths, targetTerminalId, targetDirPath };
    const controller = new AbortController();
    // Must come before the new controller is entered, or the run would abort itself.
    this.cancel(transferId);
    this.#activeTransferAbortControllers.set(transferId, controller);
    try {
      return await this.#files.transferEntries(
        sourceTerminalId,
        sourcePaths,
        targetTerminalId,
        targetDirPath,
        {
          mode: options.mode === 'move' ? 'move' : 'copy',
          overwrite: options.overwrite === true,
          conflictStrategy: options.conflictStrategy,
          chunkSize: options.chunkSize,
          transferId,
          signal: controller.signal,
          onProgress: throttled((progress) =>
            page.send('filesystem:transferProgress', { ...progress, ...places }),
          ),
        },
      );
    } catch (error) {
      // Once the signal is aborted, whatever the service throws counts as a cancellation, even a
      // broken stream.
      throw controller.signal.aborted || isFileSystemTransferCancelledError(error)
        ? createTransferCancelledError()
        : error;
    } finally {
      const active = this.#activeTransferAbortControllers;
      // A run that was replaced ends after its successor has taken the id. Without the comparison
      // it would delete the successor's controller, which could then no longer be cancelled.
      if (active.get(transferId) === controller) active.delete(transferId);
    }
  }

  /** Answers whether there was such a transfer. */
  cancel(transferId: string): boolean {
    const controller = this.#activeTransferAbortControllers.get(trimmedText(transferId));
    controller?.abort();
    return controller !== undefined;
  }
}

function throttled(push: (progress: FileTransferProgress) => void): (progress: FileTransferProgress) => void {
  // Time zero makes the first report due whatever its size.
  let last = { time: 0, bytes: -1 };
  return (progress) => {
    const now = { time: Date.now(), bytes: progress.bytesTransferred };
    // Both are measured from the last push, not the last report: after a push at 2048 bytes, the
    // next is due at 67584 or after 120 ms.
    const isDue = now.time - last.time >= PROGRESS_STEP_MS || now.bytes - last.bytes >= PROGRESS_STEP_BYTES;
    // The final report and one of zero bytes go through regardless, so the page sees the start and
    // the end.
    if (!isDue && !progress.eof && now.bytes > 0) return;
    last = now;
    push(progress);
  };
}
