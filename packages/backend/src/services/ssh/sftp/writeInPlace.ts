import type { SFTPWrapper } from 'ssh2';
import { writeRange } from './sftpRanges.ts';
import {
  closeQuietly,
  isAnswer,
  SFTP_OPEN,
  sftpClose,
  sftpFsetstat,
  sftpOpen,
  sftpSync,
} from './sftpRequests.ts';

/** Whether the server of a channel cuts open files. Some are told to refuse it. */
const cutters = new WeakMap<SFTPWrapper, boolean>();

/**
 * Opens a file, or makes it, to write over what it holds. Emptied first, it would lose its room on a full disk to whatever
 * fills that, and neither the new nor the old content would fit any more. Only where the server could not cut it, it is.
 */
export async function openInPlace(sftp: SFTPWrapper, path: string): Promise<Buffer> {
  const handle = await sftpOpen(sftp, path, SFTP_OPEN.write);
  if (!cutters.has(sftp)) cutters.set(sftp, await cutsFiles(sftp, handle));
  if (cutters.get(sftp)) return handle;
  await closeQuietly(sftp, handle);
  return sftpOpen(sftp, path, SFTP_OPEN.truncate);
}

/** Cuts a file that was opened so to its new length, whatever size the server would tell. */
export async function cutInPlace(sftp: SFTPWrapper, handle: Buffer, size: number): Promise<void> {
  if (cutters.get(sftp)) await sftpFsetstat(sftp, handle, { size });
}

export async function writeInPlace(sftp: SFTPWrapper, path: string, content: Uint8Array): Promise<void> {
  const handle = await openInPlace(sftp, path);
  try {
    await writeRange(sftp, handle, content, 0);
  } catch (error) {
    void closeQuietly(sftp, handle);
    throw error;
  }
  // A server works through its requests in their order.
  await Promise.all([
    cutInPlace(sftp, handle, content.length),
    sftpSync(sftp, handle),
    sftpClose(sftp, handle),
  ]);
}

/** To change nothing of a file changes nothing, and shows whether the server would. */
function cutsFiles(sftp: SFTPWrapper, handle: Buffer): Promise<boolean> {
  return sftpFsetstat(sftp, handle, {}).then(
    () => true,
    (error) => !isAnswer(error),
  );
}
