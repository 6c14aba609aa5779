import type { SFTPWrapper, Stats } from 'ssh2';
import { draftName } from '../../../util/disk/draftName.ts';
import { WholeFileError } from '../../terminal/WholeFileError.ts';
import { findOwnPath } from './findOwnPath.ts';
import { createBeside } from './RemoteDraft.ts';
import { parentPath } from './remotePaths.ts';
import { writeRange } from './sftpRanges.ts';
import {
  closeQuietly,
  isAnswer,
  isNoSuchFile,
  SFTP_OPEN,
  sftpClose,
  sftpOpen,
  sftpReplace,
  sftpStat,
  sftpSync,
  sftpUnlink,
  syncPath,
} from './sftpRequests.ts';

const OWNER_MAY_WRITE = 0o200;

export interface Replacement {
  /** Told where the new content will grow, so that it can be removed after a lost connection. */
  onDraft: (path: string) => void;
  onDraftGone: (path: string) => void;
  /** Whether the file has something that a draft could not be given. */
  mustStay: Promise<boolean>;
}

/**
 * Puts a file with `content` in the place of the one at `path`, or where none is, in one step. Answers false, with the file
 * as it was, where it can only be written in place. A failure leaves the file whole.
 */
export async function replaceRemoteFile(
  sftp: SFTPWrapper,
  path: string,
  content: Uint8Array,
  { onDraft, onDraftGone, mustStay }: Replacement,
): Promise<boolean> {
  const [existing, target, hasMore] = await Promise.all([
    sftpStat(sftp, path).catch(() => undefined),
    findOwnPath(sftp, path),
    mustStay,
  ]);
  // A pipe or a device has no content to replace.
  if (!target || (existing && (hasMore || !existing.isFile()))) return false;
  const draftPath = target.replace(/[^/]*$/, draftName());
  onDraft(draftPath);
  let isReplaced = false;
  try {
    isReplaced = await replaceByDraft(sftp, draftPath, target, content, existing);
    return isReplaced;
  } catch (error) {
    throw isAnswer(error) ? error : new WholeFileError(path, error);
  } finally {
    // A draft that a server refuses to remove, or a lost connection leaves, is one for the next connection.
    if (isReplaced || (await isRemoved(sftp, draftPath))) onDraftGone(draftPath);
  }
}

/** What its owner has protected is no more to be replaced than written, save by root. */
async function mayWrite(sftp: SFTPWrapper, path: string, { mode }: Stats): Promise<boolean> {
  if (mode & OWNER_MAY_WRITE) return true;
  const handle = await sftpOpen(sftp, path, SFTP_OPEN.readWrite).catch(unlessLost);
  if (handle) void closeQuietly(sftp, handle);
  return handle !== undefined;
}

function isRemoved(sftp: SFTPWrapper, path: string): Promise<boolean> {
  return sftpUnlink(sftp, path).then(() => true, isNoSuchFile);
}

/** Answers false where the file cannot be replaced. */
async function replaceByDraft(
  sftp: SFTPWrapper,
  draftPath: string,
  target: string,
  content: Uint8Array,
  existing: Stats | undefined,
): Promise<boolean> {
  if (existing && !(await mayWrite(sftp, target, existing))) return false;
  const opening = existing
    ? createBeside(sftp, draftPath, existing)
    : sftpOpen(sftp, draftPath, SFTP_OPEN.createNew);
  const handle = await opening.catch(unlessLost);
  if (!handle) return false;
  try {
    await writeRange(sftp, handle, content, 0);
    // A power failure would otherwise leave the server an empty file, and nothing of the old one.
    await Promise.all([sftpSync(sftp, handle), sftpClose(sftp, handle)]);
  } catch (error) {
    await closeQuietly(sftp, handle);
    throw error;
  }
  try {
    // A server works through its requests in their order, so the directory is synced with its new name in it.
    const replacing = sftpReplace(sftp, draftPath, target);
    await Promise.all([replacing, syncPath(sftp, parentPath(target)).catch(unlessLost)]);
    return true;
  } catch (error) {
    // A file that is mounted by itself into a container, for one, cannot be replaced.
    unlessLost(error);
    return false;
  }
}

function unlessLost(error: unknown): undefined {
  if (!isAnswer(error)) throw error;
}
