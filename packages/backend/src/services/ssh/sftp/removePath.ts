import { constants } from 'node:fs';
import type { FileEntry, SFTPWrapper } from 'ssh2';
import { forEachUntilFailure } from '../../../util/async/forEachUntilFailure.ts';
import { joinRemotePath } from './remotePaths.ts';
import { sftpLstat, sftpReaddir, sftpRmdir, sftpUnlink } from './sftpRequests.ts';

const DIRECTORIES_AT_ONCE = 8;
const ITEMS_AT_ONCE = 64;

export function isDirectoryItem(item: FileEntry): boolean {
  return isOfType(item, constants.S_IFDIR, 'd');
}

export function isLinkItem(item: FileEntry): boolean {
  return isOfType(item, constants.S_IFLNK, 'l');
}

/** Where a server gives no type, its line in the style of `ls -l` tells it by the first letter. */
function isOfType({ attrs, longname }: FileEntry, type: number, letter: string): boolean {
  const itemType = attrs.mode & constants.S_IFMT;
  return itemType === 0 ? longname.startsWith(letter) : itemType === type;
}

/** Removes a file, a link (never its target), or a directory: with its whole tree, or only when it is empty. */
export async function removePath(sftp: SFTPWrapper, path: string, isRecursive: boolean): Promise<void> {
  // With a slash at its end the path of a link would stand for the directory that the link points to.
  const entry = path.replace(/(?<=[^/:])\/+$/, '');
  const status = await sftpLstat(sftp, entry);
  if (!status.isDirectory()) return sftpUnlink(sftp, entry);
  if (isRecursive) return removeTree(sftp, entry);
  return sftpRmdir(sftp, entry);
}

/**
 * Removes a directory tree level by level, many entries at once, because each request costs a round trip. The first
 * failure ends it; what was removed by then stays removed.
 */
async function removeTree(sftp: SFTPWrapper, root: string): Promise<void> {
  const levels = [[root]];
  for (const level of levels) {
    const below: string[] = [];
    await forEachUntilFailure(level, DIRECTORIES_AT_ONCE, async (directory) => {
      const items = await sftpReaddir(sftp, directory);
      const files: string[] = [];
      for (const item of items) {
        if (item.filename === '.' || item.filename === '..') continue;
        (isDirectoryItem(item) ? below : files).push(joinRemotePath(directory, item.filename));
      }
      await forEachUntilFailure(files, ITEMS_AT_ONCE, (file) => sftpUnlink(sftp, file));
    });
    if (below.length > 0) levels.push(below);
  }
  for (const level of levels.reverse()) {
    await forEachUntilFailure(level, ITEMS_AT_ONCE, (directory) => sftpRmdir(sftp, directory));
  }
}
