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
const cutters = new WeakMap<SFTPWrapper, Promise<boolean>>();

/**
 * Opens a file, or makes it, to write over what it holds. Emptied first, it would lose its room on a full disk to whatever
 * fills that, and neither the new nor the old content would fit any more. Only where the server could not cut it, it is.
 */
export async function openInPlace(sftp: SFTPWrapper, path: string): Promise<Buffer> {
  const handle = await sftpOpen(sftp, path, SFTP_OPEN.write);
  if (await cutsFiles(sftp, handle)) return handle;
  await closeQuietly(sftp, handle);
  return sftpOpen(sftp, path, SFTP_OPEN.truncate);
}

/** Ends a file that was written over: it is cut to its new length, whatever size the server would tell, and on the disk. */
export async function finishInPlace(sftp: SFTPWrapper, handle: Buffer, size: number): Promise<void> {
  const isCut = await cutsFiles(sftp, handle);
  // A server works through its requests in their order.
  await Promise.all([
    isCut && sftpFsetstat(sftp, handle, { size }),
    sftpSync(sftp, handle),
    sftpClose(sftp, handle),
  ]);
}

export async function writeInPlace(sftp: SFTPWrapper, path: string, content: Uint8Array): Promise<void> {
  const handle = await openInPlace(sftp, path);
  try {
    await writeRange(sftp, handle, content, 0);
  } catch (error) {
    void closeQuietly(sftp, handle);
    throw error;
  }
  await finishInPlace(sftp, handle, content.length);
}

/** To change nothing of a file changes nothing, and shows whether the server would. */
function cutsFiles(sftp: SFTPWrapper, handle: Buffer): Promise<boolean> {
  return cutters.getOrInsertComputed(sftp, () =>
    sftpFsetstat(sftp, handle, {}).then(
      () => true,
      (error) => !isAnswer(error),
    ),
  );
}
