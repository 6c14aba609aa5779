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

/**
 * Opens a file, or makes it, to write over what it holds. A pipe that nobody reads fails at once: waiting for its reader would
 * hold one of the few threads that all file operations share, and the end of the process with it.
 */
export function openInPlace(path: string): Promise<FileHandle> {
  return open(path, constants.O_WRONLY | constants.O_CREAT | (constants.O_NONBLOCK ?? 0));
}

/**
 * Cuts a file that was written over to its new length. Emptied at the start, it would lose its room on a full disk to whatever
 * fills that, and neither the new nor the old content would fit any more.
 */
export async function cutInPlace(file: FileHandle, length: number): Promise<void> {
  // A pipe or a device has no length. The size of a file is not asked for: a network drive may tell an old one.
  if ((await file.stat()).isFile()) await file.truncate(length);
}

export async function writeInPlace(path: string, content: string | Uint8Array): Promise<void> {
  await using file = await openInPlace(path);
  await file.writeFile(content);
  await cutInPlace(file, Buffer.byteLength(content));
  await syncFile(file);
}

/** What file systems answer that have nothing to sync, as the system's own, or cannot, as some network drives. */
const WITHOUT_SYNC: readonly unknown[] = ['EINVAL', 'ENOSYS', 'ENOTSUP'];

/** Waits until the content of a file is on the disk, so that it outlives a power failure. */
export async function syncFile(file: FileHandle): Promise<void> {
  await file.sync().catch((error: NodeJS.ErrnoException) => {
    if (!WITHOUT_SYNC.includes(error.code)) throw error;
  });
}

/** Writes all of `bytes`, however little the system takes at once. */
export async function writeFully(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    written += (await file.write(bytes, written, bytes.length - written, position + written)).bytesWritten;
  }
}
