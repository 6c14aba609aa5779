import { mkdir, open, stat, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { openForReading, writeFully } from './localFileHandles.ts';
import type { FileCopyOptions } from './TerminalBackend.ts';

const PIECE_BYTES = 512 * 1024;

/**
 * Copies a whole file on this machine. A copy that fails or is aborted removes its target, but only once it has
 * begun to write there: until then a file of that name still holds what it held before.
 */
export async function copyLocalFile(
  sourcePath: string,
  targetPath: string,
  { signal, onProgress }: FileCopyOptions = {},
): Promise<{ totalBytes: number }> {
  signal?.throwIfAborted();
  if (await isSameFile(sourcePath, targetPath)) {
    throw new Error(`${sourcePath} and ${targetPath} are the same file.`);
  }
  await using source = await openForReading(sourcePath);
  const totalBytes = (await source.stat()).size;
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  // The first piece is read before the target is touched, so that an unreadable source costs nothing.
  let { bytesRead } = await source.read(buffer, 0, PIECE_BYTES, 0);

  await mkdir(dirname(targetPath), { recursive: true });
  const target = await open(targetPath, 'w');
  try {
    let bytesTransferred = 0;
    while (bytesRead > 0) {
      signal?.throwIfAborted();
      await writeFully(target, buffer.subarray(0, bytesRead), bytesTransferred);
      bytesTransferred += bytesRead;
      onProgress?.({ bytesTransferred, totalBytes, eof: bytesTransferred >= totalBytes });
      ({ bytesRead } = await source.read(buffer, 0, PIECE_BYTES, bytesTransferred));
    }
    signal?.throwIfAborted();
    await target.close();
  } catch (error) {
    await target.close().catch(() => {});
    await removePartialCopy(targetPath);
    throw error;
  }
  onProgress?.({ bytesTransferred: totalBytes, totalBytes, eof: true });
  return { totalBytes };
}

async function isSameFile(sourcePath: string, targetPath: string): Promise<boolean> {
  const source = await stat(sourcePath, { bigint: true });
  const target = await stat(targetPath, { bigint: true }).catch(() => undefined);
  return target !== undefined && source.dev === target.dev && source.ino === target.ino;
}

/** Leaves devices alone, which are written to but never created by a copy. */
async function removePartialCopy(path: string): Promise<void> {
  try {
    if ((await stat(path)).isFile()) await unlink(path);
  } catch {
    // The error of the copy matters more than a remainder that cannot be removed.
  }
}
