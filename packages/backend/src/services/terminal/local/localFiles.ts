import type { Dirent } from 'node:fs';
import { constants } from 'node:fs';
import { lstat, mkdir, open, readdir, rename, rm, rmdir, stat, symlink, unlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { forEachUntilFailure } from '../../../util/async/forEachUntilFailure.ts';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';
import { followLinks } from '../../security/OwnFiles.ts';
import { chunkLength, chunkOffset } from '../chunkBounds.ts';
import {
  formatFileMode,
  formatModificationTime,
  isWrittenOn,
  markSpecial,
  sortFileSystemEntries,
  toFileStat,
} from '../fileSystemEntries.ts';
import type { FileChunkRead, FileChunkWrite, TerminalFileSystemBackend } from '../TerminalBackend.ts';
import { DiskThreads } from './DiskThreads.ts';
import type { EntryStatus } from './diskJobs.ts';
import { copyLocalFile } from './localFileCopy.ts';
import {
  cutInPlace,
  openForReading,
  openInPlace,
  syncFile,
  writeFully,
  writeInPlace,
} from './localFileHandles.ts';
import { replaceLocalFile } from './replaceLocalFile.ts';
import { isSilent, untilDiskAnswers } from './untilDiskAnswers.ts';

/** So many entries are looked at sooner than the thread for the disk has started. */
const FEW_ENTRIES = 64;
/** A huge directory holds up neither that thread nor this one. */
const ENTRIES_AT_ONCE = 1000;

/** A disk that has to spin up, or a drive that is mounted when it is needed, takes some ten seconds. */
const ANSWER_LIMIT_MS = 30_000;
/** For the rights, size and time of an entry, once its directory has answered. It is shown without them too. */
const STATUS_LIMIT_MS = 10_000;

/** Few enough to leave threads to other file operations while a slow disk works. */
const FILES_SYNCED_AT_ONCE = 8;
/** Windows syncs only what may be written. */
const SYNC_FLAGS = process.platform === 'win32' ? constants.O_RDWR : constants.O_RDONLY;
/**
 * What a sync fails with where nothing is lost: the file has gone again, or may not be opened. Older Linux also says it of an
 * SMB share's files, and AIX of all, to whoever has them open for reading only. Through SSHFS "EPERM" stands for a failed disk.
 */
const HARMLESS: readonly unknown[] =
  process.platform === 'win32' ? ['ENOENT', 'EPERM', 'EBUSY'] : ['ENOENT', 'EACCES', 'EBADF'];

/** The file surface of tabs on this machine, which is the same for all of them. */
export const localFiles: Required<Omit<TerminalFileSystemBackend, 'receiveFile'>> = {
  async readFile(_ptyId, path) {
    await using file = await openForReading(path);
    return await file.readFile();
  },

  writeFile: (_ptyId, path, text) => writeWhole(path, text),

  writeFileBytes: (_ptyId, path, bytes) => writeWhole(path, bytes),

  async readFileChunk(_ptyId, path, offset, chunkSize, options): Promise<FileChunkRead> {
    const start = chunkOffset(offset);
    const wanted = chunkLength(chunkSize);
    const hint = options?.totalSizeHint;

    await using file = await openForReading(path);
    const totalSize =
      hint !== undefined && Number.isFinite(hint) && hint >= 0 ? Math.trunc(hint) : (await file.stat()).size;
    if (start >= totalSize) {
      return { chunk: new Uint8Array(), bytesRead: 0, totalSize, nextOffset: start, eof: true };
    }
    const buffer = Buffer.allocUnsafe(Math.min(wanted, totalSize - start));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, start);
    const nextOffset = start + bytesRead;
    return {
      chunk: buffer.subarray(0, bytesRead),
      bytesRead,
      totalSize,
      nextOffset,
      eof: nextOffset >= totalSize,
    };
  },

  async writeFileChunk(_ptyId, path, offset, content, options): Promise<FileChunkWrite> {
    const start = chunkOffset(offset);
    const bytes = typeof content === 'string' ? Buffer.from(content) : content;
    const startsAnew = options?.truncate === true && start === 0;

    await using file = await (startsAnew
      ? openInPlace(path)
      : open(path, constants.O_RDWR | constants.O_CREAT));
    await writeFully(file, bytes, start);
    const nextOffset = start + bytes.length;
    if (startsAnew) await cutInPlace(file, nextOffset);
    if (options?.close) await syncFile(file);
    return { writtenBytes: bytes.length, nextOffset };
  },

  syncFiles: (_ptyId, paths) =>
    forEachUntilFailure(paths, FILES_SYNCED_AT_ONCE, async (path) => {
      try {
        await using file = await open(path, SYNC_FLAGS);
        await syncFile(file);
      } catch (error) {
        const { code, message } = error as NodeJS.ErrnoException;
        if (!HARMLESS.includes(code)) throw new Error(`${path} may not have reached its disk: ${message}`);
      }
    }),

  async statFile(_ptyId, path) {
    try {
      return toFileStat(await untilDiskAnswers(path, ANSWER_LIMIT_MS, () => stat(path)));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      return { exists: false, isDirectory: false };
    }
  },

  async listDirectory(_ptyId, path) {
    const found = await untilDiskAnswers(path, ANSWER_LIMIT_MS, () => readdir(path, { withFileTypes: true }));
    const entries: FileSystemEntry[] = [];
    for (let start = 0; start < found.length; start += ENTRIES_AT_ONCE) {
      const slice = found.slice(start, start + ENTRIES_AT_ONCE);
      const paths = slice.map(({ name }) => join(path, name));
      const statuses = await readStatuses(paths);
      entries.push(...slice.map((entry, index) => describe(entry, paths[index]!, statuses[index])));
    }
    return sortFileSystemEntries(entries);
  },

  async createDirectory(_ptyId, path, mode) {
    await mkdir(path, { mode });
  },

  async createFile(_ptyId, path, mode) {
    await (await open(path, 'wx', mode)).close();
  },

  async deletePath(_ptyId, path, options) {
    // With a separator at its end the path of a link would stand for the directory that the link points to.
    const entry = path.replace(TRAILING_SEPARATORS, '') || path;
    if (!(await lstat(entry)).isDirectory()) await unlink(entry);
    else if (options?.recursive) await rm(entry, { recursive: true });
    else await rmdir(entry);
  },

  async renamePath(_ptyId, sourcePath, targetPath) {
    if ((await lstat(sourcePath)).isDirectory()) {
      // It takes no place but that of an empty one, except on Windows, where it takes that of any file.
      const existing = await lstat(targetPath).catch(() => undefined);
      if (existing && !existing.isDirectory()) throw new Error(`Path already exists: ${targetPath}`);
      return rename(sourcePath, targetPath);
    }
    const holdsName = await holdName(sourcePath, targetPath);
    try {
      await rename(sourcePath, targetPath);
    } catch (error) {
      if (holdsName) await unlink(targetPath);
      throw error;
    }
  },

  realPath: (_ptyId, path) => followLinks(path),

  downloadFileToLocalPath: (_ptyId, sourcePath, localTargetPath, options) =>
    copyLocalFile(sourcePath, localTargetPath, options),

  uploadFileFromLocalPath: (_ptyId, localSourcePath, targetPath, options) =>
    copyLocalFile(localSourcePath, targetPath, options),
};

async function writeWhole(path: string, content: string | Uint8Array): Promise<void> {
  const isReplaced = !isWrittenOn(path, content) && (await replaceLocalFile(path, content));
  if (!isReplaced) await writeInPlace(path, content);
}

const TRAILING_SEPARATORS = process.platform === 'win32' ? /(?<=[^:\\/])[\\/]+$/ : /(?<=[^/])\/+$/;

/**
 * This machine's own rename would replace whatever stands at the new path, also what came there a moment ago. So a link
 * to the source takes the name first. Answers false where that is not possible or not needed.
 */
async function holdName(sourcePath: string, targetPath: string): Promise<boolean> {
  try {
    await symlink(resolve(sourcePath), targetPath);
    return true;
  } catch {
    const existing = await lstat(targetPath).catch(() => undefined);
    // Another spelling of its own name, where the file system knows no letter case.
    const isOwnName = sourcePath.toLowerCase() === targetPath.toLowerCase();
    if (existing && !(isOwnName && existing.ino === (await lstat(sourcePath)).ino)) {
      throw new Error(`Path already exists: ${targetPath}`);
    }
    return false;
  }
}

let statusThreads = new DiskThreads();

/** Nothing for an entry that does not answer in time: a network drive that has gone must not hide what lies beside it. */
async function readStatuses(paths: string[]): Promise<(EntryStatus | undefined)[]> {
  if (paths.length > FEW_ENTRIES && !paths.some(isSilent)) {
    const statuses = statusThreads.run('readStatuses', paths);
    const inTime = await withTimeLimit(statuses, STATUS_LIMIT_MS, '').catch(() => undefined);
    if (inTime) return inTime;
    // They still wait there.
    statusThreads = new DiskThreads();
  }
  const readStatus = (path: string) => untilDiskAnswers(path, STATUS_LIMIT_MS, () => lstat(path));
  return Promise.all(paths.map((path) => readStatus(path).catch(() => undefined)));
}

function describe(entry: Dirent, path: string, status: EntryStatus | undefined): FileSystemEntry {
  return {
    name: entry.name,
    path,
    isDirectory: entry.isDirectory(),
    isSymbolicLink: entry.isSymbolicLink(),
    size: status?.size ?? 0,
    ...markSpecial(status?.mode),
    ...(status && { mode: formatFileMode(status.mode), modifiedAt: formatModificationTime(status.mtimeMs) }),
  };
}
