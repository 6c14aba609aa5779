import type { SFTPWrapper, Stats } from 'ssh2';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';
import { draftName } from '../../../util/disk/draftName.ts';
import { markSpecial, refuseSpecialTarget } from '../../terminal/fileSystemEntries.ts';
import { MAX_KEPT_BYTES } from '../../terminal/MAX_KEPT_BYTES.ts';
import type { Draft } from './copyToDraft.ts';
import { findOwnPath } from './findOwnPath.ts';
import { readRange, writeRange } from './sftpRanges.ts';
import {
  closeQuietly,
  isAnswer,
  SFTP_OPEN,
  sftpClose,
  sftpFsetstat,
  sftpFstat,
  sftpOpen,
  sftpReplace,
  sftpStat,
  sftpUnlink,
} from './sftpRequests.ts';
import { cutInPlace, openInPlace, writeInPlace } from './writeInPlace.ts';

const PERMISSION_DENIED = 3;
const CLOSE_LIMIT_MS = 1000;

/**
 * A remote file that is being sent. A new file grows under its own name; an earlier one is replaced only when the
 * copy is complete, or, where that would take it from its owner, written in place.
 */
export class RemoteDraft implements Draft {
  readonly #sftp: SFTPWrapper;
  readonly #handle: Buffer;
  readonly #path: string;
  /** What the copy has created; nothing when it is written over an earlier file. */
  readonly #createdPath: string | undefined;
  /** What a file held that had to be written in place, until it holds that again. */
  #former: Buffer | undefined;
  #isOpen = true;
  /** Where the last byte that was written stands. */
  #end = 0;

  private constructor(
    sftp: SFTPWrapper,
    handle: Buffer,
    path: string,
    createdPath: string | undefined,
    former?: Buffer,
  ) {
    this.#sftp = sftp;
    this.#handle = handle;
    this.#path = path;
    this.#createdPath = createdPath;
    this.#former = former;
  }

  get isInPlace(): boolean {
    return this.#createdPath === undefined;
  }

  /** Where the copy stands that is to replace an earlier file. */
  get replacementPath(): string | undefined {
    return this.#createdPath === this.#path ? undefined : this.#createdPath;
  }

  /** A new file gets the access rights in `mode`; an earlier one keeps its own. */
  static async create(sftp: SFTPWrapper, path: string, mode: number): Promise<RemoteDraft> {
    try {
      const handle = await sftpOpen(sftp, path, SFTP_OPEN.createNew, { mode: mode & 0o777 });
      return new RemoteDraft(sftp, handle, path, path);
    } catch (error) {
      const [existing, ownPath] = await Promise.all([
        sftpStat(sftp, path).catch(() => undefined),
        findOwnPath(sftp, path),
      ]);
      if (!existing) throw error;
      refuseSpecialTarget(path, markSpecial(existing.mode));
      if (ownPath && existing.isFile()) {
        const draftPath = ownPath.replace(/[^/]*$/, draftName());
        const handle = await createBeside(sftp, draftPath, existing);
        if (handle) return new RemoteDraft(sftp, handle, ownPath, draftPath);
      }
      const former = await readFormer(sftp, path, existing);
      return new RemoteDraft(sftp, await openInPlace(sftp, path), path, undefined, former);
    }
  }

  write(bytes: Buffer, position: number, requestBytes?: number): Promise<void> {
    this.#end = Math.max(this.#end, position + bytes.length);
    return writeRange(this.#sftp, this.#handle, bytes, position, requestBytes);
  }

  /** Whoever copies waits for the disk, for all files at once. */
  async commit(content?: Buffer): Promise<void> {
    const { isInPlace, replacementPath } = this;
    const writing = content && this.write(content, 0);
    if (isInPlace) await writing;
    this.#isOpen = false;
    // A server works through its requests in their order.
    await Promise.all([
      writing,
      isInPlace && cutInPlace(this.#sftp, this.#handle, this.#end),
      sftpClose(this.#sftp, this.#handle),
    ]);
    if (replacementPath) await sftpReplace(this.#sftp, replacementPath, this.#path);
  }

  /** Undoes what was written beside or into an earlier file, on a channel that still works. */
  async discard(sftp: SFTPWrapper): Promise<void> {
    const closing = this.#isOpen ? closeQuietly(this.#sftp, this.#handle) : undefined;
    this.#isOpen = false;
    if (this.replacementPath) await sftpUnlink(sftp, this.replacementPath).catch(() => {});
    if (!this.#former) return;
    // Its channel may have closed, and the file with it, so that no answer comes.
    if (closing) await withTimeLimit(closing, CLOSE_LIMIT_MS, '').catch(() => {});
    await writeInPlace(sftp, this.#path, this.#former).then(
      () => {
        this.#former = undefined;
      },
      () => {},
    );
  }
}

/** Nothing of what is too large to be held, or may not be read. */
async function readFormer(sftp: SFTPWrapper, path: string, status: Stats): Promise<Buffer | undefined> {
  if (!status.isFile() || status.size > MAX_KEPT_BYTES) return undefined;
  const handle = await sftpOpen(sftp, path, SFTP_OPEN.read).catch(() => undefined);
  if (!handle) return undefined;
  try {
    return await readRange(sftp, handle, 0, status.size);
  } finally {
    void closeQuietly(sftp, handle);
  }
}

/**
 * Opens an empty file with the owner and access rights of the earlier one. Answers nothing where that or replacing a
 * file is not possible, as in a directory that only others may write to.
 */
export async function createBeside(
  sftp: SFTPWrapper,
  draftPath: string,
  { uid, gid, mode }: Stats,
): Promise<Buffer | undefined> {
  const handle = await sftpOpen(sftp, draftPath, SFTP_OPEN.createNew, { mode: mode & 0o777 }).catch(
    (error) => {
      // After any other failure, as on a full disk, writing in place would lose the old content as well.
      if (error.code !== PERMISSION_DENIED) throw error;
    },
  );
  if (!handle) return undefined;
  try {
    const [own] = await Promise.all([
      sftpFstat(sftp, handle),
      // Replacing a file by itself changes nothing and shows whether the server can replace files.
      sftpReplace(sftp, draftPath, draftPath),
    ]);
    if (own.uid !== uid || own.gid !== gid) await sftpFsetstat(sftp, handle, { uid, gid });
    if (own.mode !== mode) await sftpFsetstat(sftp, handle, { mode: mode & 0o7777 });
    return handle;
  } catch (error) {
    if (!isAnswer(error)) throw error;
    await closeQuietly(sftp, handle);
    await sftpUnlink(sftp, draftPath).catch(() => {});
    return undefined;
  }
}
