import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, realpath, rename, stat, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFully } from '../terminal/localFileHandles.ts';
import type { Draft } from './copyToDraft.ts';

/**
 * A file on this machine that is being received. A new file grows under its own name; an earlier one is replaced only
 * when the copy is complete.
 */
export class LocalDraft implements Draft {
  readonly #file: FileHandle;
  readonly #path: string;
  /** What the copy has created; nothing when it writes into something that was there. */
  readonly #createdPath: string | undefined;
  readonly #writes = new Set<Promise<void>>();

  private constructor(file: FileHandle, path: string, createdPath?: string) {
    this.#file = file;
    this.#path = path;
    this.#createdPath = createdPath;
  }

  static async create(path: string): Promise<LocalDraft> {
    try {
      return new LocalDraft(await createFile(path), path, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const existing = await stat(path).catch(() => undefined);
    if (existing?.isFile()) {
      const realPath = await realpath(path);
      const draftPath = `${realPath}.${randomUUID().slice(0, 8)}.part`;
      // A file may be open to writers where its directory is not; it is then written in place.
      const file = await open(draftPath, 'wx').catch(() => undefined);
      if (file) {
        await file.chmod(existing.mode & 0o777);
        return new LocalDraft(file, realPath, draftPath);
      }
    }
    return new LocalDraft(await open(path, 'w'), path);
  }

  async write(bytes: Buffer, position: number): Promise<void> {
    const write = writeFully(this.#file, bytes, position);
    this.#writes.add(write);
    await write.finally(() => this.#writes.delete(write));
  }

  async commit(content?: Buffer): Promise<void> {
    if (content) await this.write(content, 0);
    await this.#file.close();
    if (this.#createdPath && this.#createdPath !== this.#path) await rename(this.#createdPath, this.#path);
  }

  async discard(): Promise<void> {
    await Promise.allSettled(this.#writes);
    await this.#file.close().catch(() => {});
    if (this.#createdPath) await unlink(this.#createdPath).catch(() => {});
  }
}

async function createFile(path: string): Promise<FileHandle> {
  try {
    return await open(path, 'wx');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    await mkdir(dirname(path), { recursive: true });
    return open(path, 'wx');
  }
}
