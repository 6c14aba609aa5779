import { constants, type Stats } from 'node:fs';
import {
  copyFile,
  type FileHandle,
  mkdir,
  open,
  readFile,
  realpath,
  rename,
  stat,
  unlink,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { draftName } from '../../../util/disk/draftName.ts';
import { markSpecial, refuseSpecialTarget } from '../fileSystemEntries.ts';
import { MAX_KEPT_BYTES } from '../MAX_KEPT_BYTES.ts';
import { cutInPlace, openInPlace, writeFully, writeInPlace } from './localFileHandles.ts';

const DEFAULT_MODE = 0o666;

/**
 * A file on this machine that is being received. A new file grows under its own name, with the access rights of its
 * original; an earlier one keeps its own and is replaced only when the copy is complete.
 */
export class LocalDraft {
  readonly #file: FileHandle;
  readonly #path: string;
  /** What the copy has created; nothing when it writes into something that was there. */
  readonly #createdPath: string | undefined;
  /** What a file held that had to be written in place. */
  readonly #former: Buffer | undefined;
  readonly #writes = new Set<Promise<void>>();
  /** Where the last byte that was written stands. */
  #end = 0;

  private constructor(file: FileHandle, path: string, createdPath?: string, former?: Buffer) {
    this.#file = file;
    this.#path = path;
    this.#createdPath = createdPath;
    this.#former = former;
  }

  /** Whether the copy is written over an earlier file, whose content shows wherever nothing is written. */
  get isInPlace(): boolean {
    return this.#createdPath === undefined;
  }

  static async create(path: string, mode?: number): Promise<LocalDraft> {
    return (await LocalDraft.createNew(path, mode)) ?? LocalDraft.replace(path);
  }

  /** Answers nothing when the path is taken. */
  static async createNew(path: string, mode = DEFAULT_MODE): Promise<LocalDraft | undefined> {
    // Rights to act as the owner would go to whoever copies.
    const rights = mode & 0o777;
    try {
      return new LocalDraft(await createFile(path, rights), path, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }

  static async replace(path: string): Promise<LocalDraft> {
    const existing = await stat(path).catch(() => undefined);
    refuseSpecialTarget(path, markSpecial(existing?.mode));
    if (existing?.isFile()) {
      const realPath = await realpath(path);
      const draftPath = join(dirname(realPath), draftName());
      const file = await createBeside(draftPath, existing);
      if (file) return new LocalDraft(file, realPath, draftPath);
    }
    const isKept = existing?.isFile() && existing.size <= MAX_KEPT_BYTES;
    // One that may be written but not read is written all the same.
    const former = isKept ? await readFile(path).catch(() => undefined) : undefined;
    const file = await openInPlace(path);
    // A link whose target was missing has just got one.
    const createdPath = existing ? undefined : await realpath(path);
    return new LocalDraft(file, createdPath ?? path, createdPath, former);
  }

  /**
   * Lets the draft share the content of `source` until one of them changes, which takes no time and no space. Answers
   * false, with the draft as it was, where the file system cannot do it.
   */
  async clone(source: FileHandle): Promise<boolean> {
    // The system would empty the earlier file before it knows whether it can.
    if (this.isInPlace) return false;
    const [{ mode: sourceMode }, { mode }] = await Promise.all([source.stat(), this.#file.stat()]);
    // The draft has the source's rights for a moment, which may not let in anybody whom its own keep out.
    if (sourceMode & ~mode) return false;
    try {
      await copyFile(openFilePath(source), openFilePath(this.#file), constants.COPYFILE_FICLONE_FORCE);
      return true;
    } catch {
      return false;
    } finally {
      // Where this fails, as on some network shares, the rights have not changed either.
      await this.#file.chmod(mode & 0o777).catch(() => {});
    }
  }

  async write(bytes: Buffer, position: number): Promise<void> {
    this.#end = Math.max(this.#end, position + bytes.length);
    const write = writeFully(this.#file, bytes, position);
    this.#writes.add(write);
    await write.finally(() => this.#writes.delete(write));
  }

  /** What was not written up to there reads as zeros and takes no room. */
  async setLength(bytes: number): Promise<void> {
    await this.#file.truncate(bytes);
  }

  /**
   * Completes the file; `content` is all of it when nothing has been written yet. Whoever copies waits for the disk, for all
   * files at once.
   */
  async commit(content?: Buffer): Promise<void> {
    if (content) await this.write(content, 0);
    const replacement = this.#createdPath === this.#path ? undefined : this.#createdPath;
    if (this.isInPlace) await cutInPlace(this.#file, this.#end);
    await this.#file.close();
    if (replacement) await rename(replacement, this.#path);
  }

  async discard(): Promise<void> {
    await Promise.allSettled(this.#writes);
    await this.#file.close().catch(() => {});
    if (this.#createdPath) await unlink(this.#createdPath).catch(() => {});
    if (this.#former) await writeInPlace(this.#path, this.#former).catch(() => {});
  }
}

/** Names the open file itself, whatever stands at its path by now. Only Linux has such names. */
function openFilePath({ fd }: FileHandle): string {
  return `/proc/self/fd/${fd}`;
}

async function createFile(path: string, mode: number): Promise<FileHandle> {
  try {
    return await open(path, 'wx', mode);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    await mkdir(dirname(path), { recursive: true });
    return open(path, 'wx', mode);
  }
}

/**
 * Opens an empty file with the owner and access rights of the earlier one. Answers nothing where that is not possible,
 * as in a directory that only others may write to.
 */
export async function createBeside(path: string, { uid, gid, mode }: Stats): Promise<FileHandle | undefined> {
  const file = await open(path, 'wx', 0o600).catch((error: NodeJS.ErrnoException) => {
    // After any other failure, as on a full disk, writing in place would lose the old content as well.
    if (error.code !== 'EACCES' && error.code !== 'EPERM' && error.code !== 'EROFS') throw error;
  });
  if (!file) return undefined;
  try {
    const own = await file.stat();
    if (own.uid !== uid || own.gid !== gid) await file.chown(uid, gid);
    await file.chmod(mode & 0o777);
    return file;
  } catch {
    await file.close();
    await unlink(path);
    return undefined;
  }
}
