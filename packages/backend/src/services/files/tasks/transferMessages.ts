/*
 * Puts the progress and the outcome of a transfer into words, using nothing but the values passed
 * in.
 */
import type { FileTransferProgress, FileTransferResult } from '@tovrel/shared/terminals/fileTransfers.ts';

/** How far a transfer is, as a number and as a sentence. */
export function describeProgress({ bytesTransferred, totalBytes, eof }: FileTransferProgress): {
  percent: number;
  message: string;
} {
  // Without bytes there is no ratio to take, so a batch of empty files stays at 0 until eof.
  if (totalBytes <= 0) return { percent: eof ? 100 : 0, message: 'Transferring files.' };
  // Rounding can show 100 early, as for 995 of 1000 bytes.
  const percent = Math.min(100, Math.round((bytesTransferred / totalBytes) * 100));
  return { percent, message: `Transferring files (${percent}%).` };
}

export function describeSuccess({ mode, transferredFiles, notice }: FileTransferResult): string {
  const done = mode === 'move' ? 'Moved' : 'Copied';
  const summary = `${done} ${transferredFiles} file${transferredFiles === 1 ? '' : 's'}.`;
  return notice ? `${summary} ${notice}` : summary;
}
