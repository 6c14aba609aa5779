import { constants, type Stats } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

/**
 * Opens a file for reading. Pipes and devices are refused: reading them may never end, and an opened pipe without
 * a writer would hold one of the few threads that all file operations share.
 */
export async function openForReading(path: string): Promise<FileHandle> {
  return (await openWithStatus(path)).file;
}

/** The same, with the status that the opening had to ask for. */
export async function openWithStatus(path: string): Promise<{ file: FileHandle; status: Stats }> {
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  const status = await file.stat();
  // Reading a directory fails by itself, with the code that callers know.
  if (status.isFile() || status.isDirectory()) return { file, status };
  await file.close();
  throw new Error(`${path} is a pipe or a device, not a file that can be read whole.`);
}

/** Writes all of `bytes`, however little the system takes at once. */
export async function writeFully(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    written += (await file.write(bytes, written, bytes.length - written, position + written)).bytesWritten;
  }
}
