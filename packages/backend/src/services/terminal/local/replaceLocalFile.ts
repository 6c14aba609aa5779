import { execFile } from 'node:child_process';
import { lstat, open, realpath, stat, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { draftName } from '../../../util/disk/draftName.ts';
import { renameOver } from '../../../util/disk/renameOver.ts';
import { hasMoreThanRights } from '../fileSystemEntries.ts';
import { createBeside } from './LocalDraft.ts';
import { syncFile } from './localFileHandles.ts';

/**
 * Puts a file with `content` in the place of the one at `path`, or where none is, in one step. Answers false, with the file
 * as it was, where it can only be written in place.
 */
export async function replaceLocalFile(path: string, content: string | Uint8Array): Promise<boolean> {
  // Windows keeps what others may do in lists that a new file does not get, and replaces no file that is open.
  if (process.platform === 'win32') return false;
  const existing = await stat(path).catch(() => undefined);
  // A link to nothing gets its target, and a pipe or a device has no content to replace.
  const mustStay = existing
    ? !existing.isFile() || (await isProtected(path)) || (await hasMore(path))
    : await exists(path);
  if (mustStay) return false;
  const target = existing ? await realpath(path) : path;
  const draftPath = join(dirname(target), draftName());
  const opening = existing ? createBeside(draftPath, existing) : open(draftPath, 'wx');
  const file = await opening.catch(() => undefined);
  if (!file) return false;
  try {
    await file.writeFile(content);
    await syncFile(file);
  } catch (error) {
    await unlink(draftPath);
    throw error;
  } finally {
    await file.close();
  }
  try {
    await renameOver(draftPath, target);
    return true;
  } catch {
    // As for a file that is mounted by itself into a container.
    await unlink(draftPath);
    return false;
  }
}

async function hasMore(path: string): Promise<boolean> {
  const listing = promisify(execFile)('ls', ['-ldL', '--', path]);
  return listing.then(
    ({ stdout }) => hasMoreThanRights(stdout),
    () => false,
  );
}

/** What its owner has protected is no more to be replaced than written. */
function isProtected(path: string): Promise<boolean> {
  return open(path, 'r+').then(
    (file) => file.close().then(() => false),
    ({ code }) => code === 'EACCES',
  );
}

function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}
