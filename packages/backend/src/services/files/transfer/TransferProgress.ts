import type {
  FileTransferMode,
  FileTransferProgress,
  FileTransferResult,
} from '@tovrel/shared/terminals/fileTransfers.ts';

export interface TransferTotals {
  transferId: string | undefined;
  mode: FileTransferMode;
  totalBytes: number;
  totalFiles: number;
}

/** Counts what has arrived at the target and reports every step. */
export class TransferProgress {
  readonly #totals: TransferTotals;
  readonly #onProgress: ((progress: FileTransferProgress) => void) | undefined;
  #bytes = 0;
  #files = 0;

  constructor(totals: TransferTotals, onProgress?: (progress: FileTransferProgress) => void) {
    this.#totals = totals;
    this.#onProgress = onProgress;
  }

  get result(): FileTransferResult {
    const { mode, totalBytes, totalFiles } = this.#totals;
    return { mode, totalBytes, transferredFiles: this.#files, totalFiles };
  }

  report(eof = false): void {
    const { transferId, mode, totalBytes, totalFiles } = this.#totals;
    this.#onProgress?.({
      ...(transferId !== undefined && { transferId }),
      mode,
      bytesTransferred: this.#bytes,
      totalBytes,
      transferredFiles: this.#files,
      totalFiles,
      eof,
    });
  }

  /** Answers a function to be told how much of one file is written; a copy that starts again counts only once. */
  startFile(): (bytesWritten: number) => void {
    let counted = 0;
    return (bytesWritten) => {
      if (bytesWritten <= counted) return;
      this.#bytes += bytesWritten - counted;
      counted = bytesWritten;
      this.report();
    };
  }

  finishAll(): void {
    this.#bytes = this.#totals.totalBytes;
    this.#files = this.#totals.totalFiles;
  }

  finishFile(): void {
    this.#files++;
    this.report();
  }
}
