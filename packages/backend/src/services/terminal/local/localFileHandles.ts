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
 * Opens a file, or makes it, to write it anew as a whole. It is emptied once it is open: Windows refuses to open a hidden file
 * in the way that empties it at once. A pipe that nobody reads fails at once: waiting for its reader would hold one of the few
 * threads that all file operations share, and the end of the process with it.
 */
export async function openAnew(path: string): Promise<FileHandle> {
  const file = await open(path, constants.O_WRONLY | constants.O_CREAT | (constants.O_NONBLOCK ?? 0));
  try {
    // A pipe or a device, which is always empty, would refuse it.
    if ((await file.stat()).size > 0) await file.truncate();
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function writeAnew(path: string, content: string | Uint8Array): Promise<void> {
  await using file = await openAnew(path);
  await file.writeFile(content);
}

/** Writes all of `bytes`, however little the system takes at once. */
export async function writeFully(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    written += (await file.write(bytes, written, bytes.length - written, position + written)).bytesWritten;
  }
}
