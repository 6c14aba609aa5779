/*
 * Answers the file requests of a terminal session over SFTP. Each public method first asks `reach`
 * for the channel and the path, then does its work through the request helpers of this folder.
 * Chunked writing is the one operation with state between calls: its handle stays open under
 * session and path, so methods that replace, create, delete or rename a file close it first. Paths
 * that are created here are also recorded as drafts, and taken off that list once they are deleted
 * or renamed.
 */
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import type { FileEntry, SFTPWrapper } from 'ssh2';
import { TimeLimitError } from '../../../util/async/withTimeLimit.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { chunkLength, chunkOffset, DEFAULT_CHUNK_BYTES } from '../../terminal/chunkBounds.ts';
import {
  formatFileMode,
  formatModificationTime,
  hasMoreThanRights,
  isWrittenOn,
  markSpecial,
  sortFileSystemEntries,
  toFileStat,
} from '../../terminal/fileSystemEntries.ts';
import type {
  FileChunkRead,
  FileChunkWrite,
  FileChunkWriteOptions,
  FileStat,
} from '../../terminal/TerminalBackend.ts';
import type { SshSessions } from '../SshSessions.ts';
import { execCollect } from '../sshExec.ts';
import type { ChunkWriteSession, ChunkWriteSessions } from './ChunkWriteSessions.ts';
import type { RemoteDrafts } from './RemoteDrafts.ts';
import { isAbsoluteRemotePath, joinRemotePath } from './remotePaths.ts';
import { isDirectoryItem, isLinkItem, removePath } from './removePath.ts';
import { replaceRemoteFile } from './replaceRemoteFile.ts';
import { readRange, writeRange } from './sftpRanges.ts';
import {
  closeQuietly,
  formatSftpError,
  isNoSuchFile,
  SFTP_OPEN,
  sftpClose,
  sftpLstat,
  sftpMkdir,
  sftpOpen,
  sftpReaddir,
  sftpRealpath,
  sftpRename,
  sftpStat,
  sftpSync,
} from './sftpRequests.ts';
import { writeInPlace } from './writeInPlace.ts';

/** On a machine that takes longer to tell whether a file has other names or an access list, it is written in place. */
const LISTING_LIMIT_MS = 3000;

/** The file surface of SSH tabs. */
export class SftpFiles {
  readonly #sessions: SshSessions;
  /**
   * Holds at most one unfinished chunk write per session and path, as the lookups below use just
   * these two as key.
   */
  readonly #writes: ChunkWriteSessions;
  readonly #drafts: RemoteDrafts;

  constructor(sessions: SshSessions, writes: ChunkWriteSessions, drafts: RemoteDrafts) {
    this.#sessions = sessions;
    this.#writes = writes;
    this.#drafts = drafts;
  }

  /**
   * A missing file is an answer here, not a failure; other errors reach the caller.
   */
  async statFile(ptyId: string, rawPath: string): Promise<FileStat> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    try {
      return toFileStat(await sftpStat(sftp, path));
    } catch (error) {
      if (isNoSuchFile(error)) return { exists: false, isDirectory: false };
      throw error;
    }
  }

  async realPath(ptyId: string, rawPath: string): Promise<string> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    const realPath = await sftpRealpath(sftp, path);
    return this.#sessions.normalizePath(ptyId, realPath);
  }

  async listDirectory(ptyId: string, rawPath: string): Promise<FileSystemEntry[]> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    // The server resolves a relative path, so that the entries carry full paths which later calls
    // can use on their own.
    const directory = isAbsoluteRemotePath(path)
      ? path
      : this.#sessions.normalizePath(ptyId, await sftpRealpath(sftp, path));
    const items = await sftpReaddir(sftp, directory).catch((error) => {
      throw new Error(`Failed to list remote directory "${directory}": ${formatSftpError(error)}`);
    });
    // The check sees the normalized name, so a separator that only normalizing turns into a slash
    // is caught too. The entry itself keeps the name the server gave, which later requests need.
    return sortFileSystemEntries(
      items
        .filter(({ filename }) => isChildName(this.#sessions.normalizePath(ptyId, filename)))
        .map((item) => describeItem(item, joinRemotePath(directory, item.filename))),
    );
  }

  async readFile(ptyId: string, rawPath: string): Promise<Buffer> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    const status = await sftpStat(sftp, path);
    // A server that opens a pipe without a writer answers nothing any more, and a device may have no end.
    if (status.isFIFO() || status.isCharacterDevice() || status.isBlockDevice()) {
      throw new Error(`${path} is a pipe or a device, not a file that can be read whole.`);
    }
    const handle = await sftpOpen(sftp, path, SFTP_OPEN.read);
    try {
      // A size of 0 or none at all proves nothing about the content, so such a file is read until
      // nothing more comes. The `await` matters: without it the handle would be closed while the
      // read is still under way.
      if (status.size) return await readRange(sftp, handle, 0, status.size);
      return await readToEnd(sftp, handle);
    } finally {
      closeQuietly(sftp, handle);
    }
  }

  async readFileChunk(
    ptyId: string,
    rawPath: string,
    rawOffset: number,
    chunkSize: number,
    options?: { totalSizeHint?: number },
  ): Promise<FileChunkRead> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    const offset = chunkOffset(rawOffset);
    const hint = options?.totalSizeHint;
    // A usable hint saves one request per chunk and is rounded down. Negative, infinite or NaN
    // hints are ignored and the server is asked; if it names no size, 0 counts and the read ends
    // at once.
    const totalSize =
      hint !== undefined && Number.isFinite(hint) && hint >= 0
        ? Math.floor(hint)
        : ((await sftpStat(sftp, path)).size ?? 0);
    if (offset >= totalSize) {
      return { chunk: new Uint8Array(), bytesRead: 0, totalSize, nextOffset: offset, eof: true };
    }
    // The last chunk is cut to what is left: with 1000 bytes in total, offset 900 and a permitted
    // length of 256, 100 bytes are asked for.
    const length = Math.min(chunkLength(chunkSize), totalSize - offset);
    const handle = await sftpOpen(sftp, path, SFTP_OPEN.read);
    try {
      const chunk = await readRange(sftp, handle, offset, length);
      // Counts the bytes that came, not those asked for. After a short read `eof` stays false and
      // the caller goes on at `nextOffset` without a gap.
      const nextOffset = offset + chunk.length;
      return { chunk, bytesRead: chunk.length, totalSize, nextOffset, eof: nextOffset >= totalSize };
    } finally {
      closeQuietly(sftp, handle);
    }
  }

  async writeFileBytes(ptyId: string, rawPath: string, bytes: Uint8Array): Promise<void> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    // A later chunk must open the path afresh; through the old handle it could go into the file
    // that has just been replaced.
    await this.#writes.close(ptyId, path);
    // Only an answer of false leads to writing in place. An error ends the call here.
    if (await this.#replaceFile(ptyId, sftp, path, bytes)) return;
    await writeInPlace(sftp, path, bytes);
  }

  /** Answers false, with the file as it was, where it can only be written in place. */
  async #replaceFile(ptyId: string, sftp: SFTPWrapper, path: string, bytes: Uint8Array): Promise<boolean> {
    const session = this.#sessions.get(ptyId);
    // What a file of Windows lets others do lies in lists that SFTP knows nothing of.
    if (!session?.client || session.remoteOs === 'windows' || isWrittenOn(path, bytes)) return false;
    // Start files that ask something get an end for an answer.
    const listing = execCollect(session.client, `ls -ldL -- ${quotePosixWord(path)}`, LISTING_LIMIT_MS, '');
    // Handed over as a promise, so the listing runs alongside the replacing. A time limit that ran
    // out counts as a reason to keep the file and write in place; other failures of the command do
    // not.
    const mustStay = listing.then(
      ({ stdout }) => hasMoreThanRights(stdout),
      // One that refuses a second session never tells; of a busy one it is not known yet.
      (error) => error instanceof TimeLimitError,
    );
    return replaceRemoteFile(sftp, path, bytes, {
      mustStay,
      onDraft: (draftPath) => this.#drafts.add(ptyId, draftPath),
      onDraftGone: (draftPath) => this.#drafts.remove(ptyId, draftPath),
    });
  }

  async writeFileChunk(
    ptyId: string,
    rawPath: string,
    rawOffset: number,
    content: Uint8Array | string,
    { truncate, close }: FileChunkWriteOptions = {},
  ): Promise<FileChunkWrite> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    const offset = chunkOffset(rawOffset);
    const bytes = typeof content === 'string' ? Buffer.from(content) : content;
    // `truncate` has no effect at later offsets, so a caller may send it with every part without
    // losing the earlier ones.
    const startsAnew = truncate === true && offset === 0;

    let session = this.#writes.get(ptyId, path);
    // A handle is valid only on the channel that gave it, and parts must follow each other. After
    // 100 bytes from 0, a part at 100 goes on with the open handle, while one at 300 closes it and
    // opens the file again.
    if (session && (session.sftp !== sftp || startsAnew || session.expectedOffset !== offset)) {
      await this.#writes.close(ptyId, path);
      session = undefined;
    }
    if (!session) {
      const handle = await openForPart(sftp, path, offset, startsAnew);
      session = this.#writes.start(ptyId, path, { sftp, handle, offset });
    }
    this.#writes.refresh(ptyId, path, session);
    try {
      await writePart(session, bytes);
      // Must come before the closing, which ends the handle, and inside the `try`, so that a
      // failed sync fails the call.
      if (close) await sftpSync(sftp, session.handle);
    } catch (error) {
      // How much of the part arrived is unknown, so the handle is given up; the next part opens
      // the file at its own offset.
      await this.#writes.close(ptyId, path);
      throw error;
    }
    if (close) await this.#writes.close(ptyId, path);
    return { writtenBytes: bytes.length, nextOffset: session.expectedOffset };
  }

  async createDirectory(ptyId: string, rawPath: string, mode?: number): Promise<void> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    this.#drafts.add(ptyId, path);
    await sftpMkdir(sftp, path, mode);
  }

  async createFile(ptyId: string, rawPath: string, mode?: number): Promise<void> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    await this.#writes.close(ptyId, path);
    // Asks about the path itself rather than what it points to, so a link without a target counts
    // as existing too. Only "no such file" lets the creation go on.
    const existing = await sftpLstat(sftp, path).catch((error) => {
      if (!isNoSuchFile(error)) throw error;
    });
    if (existing) throw new Error(`Path already exists: ${path}`);
    // Follows the check above, so a file that was found there is not recorded as a draft.
    this.#drafts.add(ptyId, path);
    await sftpClose(
      sftp,
      await sftpOpen(sftp, path, SFTP_OPEN.createNew, mode === undefined ? undefined : { mode }),
    );
  }

  async deletePath(ptyId: string, rawPath: string, options?: { recursive?: boolean }): Promise<void> {
    const { sftp, path } = await this.#sessions.reach(ptyId, rawPath);
    await this.#writes.close(ptyId, path);
    await removePath(sftp, path, options?.recursive === true);
    // Reached only after a successful removal; when it fails, the path stays recorded.
    this.#drafts.remove(ptyId, path);
  }

  async renamePath(ptyId: string, rawSource: string, rawTarget: string): Promise<void> {
    const { sftp, path: source } = await this.#sessions.reach(ptyId, rawSource);
    const target = this.#sessions.normalizePath(ptyId, rawTarget);
    // An open handle follows the file, not its name: a part sent to the old path would end up in
    // the moved file. The target's handle goes as well, since another file takes over that name.
    await this.#writes.close(ptyId, source);
    await this.#writes.close(ptyId, target);
    await sftpRename(sftp, source, target);
    this.#drafts.remove(ptyId, source);
  }
}

/** Files that the system makes up while they are read have no size. */
async function readToEnd(sftp: SFTPWrapper, handle: Buffer): Promise<Buffer> {
  const parts: Buffer[] = [];
  // Each round starts where the last part ended: parts of 100 and 50 bytes give reads at 0, 100
  // and 150. Only an empty part ends the loop, since a short one need not be the last.
  for (let end = 0; ; end += parts.at(-1)!.length) {
    const part = await readRange(sftp, handle, end, DEFAULT_CHUNK_BYTES);
    if (part.length === 0) return Buffer.concat(parts);
    parts.push(part);
  }
}

/** The first part of a new file creates it; a later one must find it. */
async function openForPart(
  sftp: SFTPWrapper,
  path: string,
  offset: number,
  startsAnew: boolean,
): Promise<Buffer> {
  if (startsAnew) return sftpOpen(sftp, path, SFTP_OPEN.truncate);
  try {
    // Opens without emptying, so a part at offset 0 without `truncate` overwrites the beginning
    // and keeps the rest.
    return await sftpOpen(sftp, path, SFTP_OPEN.readWrite);
  } catch (error) {
    // Creates a missing file only for offset 0. At a later offset the earlier bytes are gone, and
    // a new file would begin with a hole.
    if (offset === 0 && isNoSuchFile(error)) return sftpOpen(sftp, path, SFTP_OPEN.truncate);
    throw error;
  }
}

/**
 * The expected offset moves on only when the whole part is written, from 100 to 150 for 50 bytes;
 * after a failure it still names the start of the part. The flag is cleared either way.
 */
async function writePart(session: ChunkWriteSession, bytes: Uint8Array): Promise<void> {
  session.isWriting = true;
  try {
    await writeRange(session.sftp, session.handle, bytes, session.expectedOffset);
    session.expectedOffset += bytes.length;
  } finally {
    session.isWriting = false;
  }
}

/** A name with a separator would reach outside of the directory once a caller joins it to a path. */
function isChildName(name: string): boolean {
  return name !== '.' && name !== '..' && !name.includes('/');
}

/**
 * An unknown mode or time is left out of the entry, while an unknown size becomes 0. SFTP gives
 * times in seconds, so 1700 becomes 1700000 milliseconds.
 */
function describeItem(item: FileEntry, path: string): FileSystemEntry {
  // Servers leave out what they do not know, whatever the library's types say.
  const { mode, mtime, size }: Partial<FileEntry['attrs']> = item.attrs;
  return {
    name: item.filename,
    path,
    isDirectory: isDirectoryItem(item),
    isSymbolicLink: isLinkItem(item),
    size: size ?? 0,
    ...markSpecial(mode),
    ...(mode !== undefined && { mode: formatFileMode(mode) }),
    ...(mtime !== undefined && { modifiedAt: formatModificationTime(mtime * 1000) }),
  };
}
