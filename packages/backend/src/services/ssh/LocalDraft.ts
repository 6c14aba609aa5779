import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, realpath, rename, stat, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFully } from '../terminal/localFileHandles.ts';
import type { CopyTarget } from './parallelCopy.ts';

/** A file on this machine that is being received. It takes the place of an earlier one only when it is complete. */
export class LocalDraft implements CopyTarget {
  readonly #file: FileHandle;
  readonly #draftPath: string;
  readonly #path: string;
  readonly #writes = new Set<Promise<void>>();

  private constructor(file: FileHandle, draftPath: string, path: string) {
    this.#file = file;
    this.#draftPath = draftPath;
    this.#path = path;
  }

  static async create(requestedPath: string): Promise<LocalDraft> {
    await mkdir(dirname(requestedPath), { recursive: true });
    const existing = await stat(requestedPath).catch(() => undefined);
    const path = existing ? await realpath(requestedPath) : requestedPath;
    if (!existing || existing.isFile()) {
      const draftPath = `${path}.${randomUUID().slice(0, 8)}.part`;
      try {
        const file = await open(draftPath, 'wx');
        if (existing) await file.chmod(existing.mode & 0o777);
        return new LocalDraft(file, draftPath, path);
      } catch (error) {
        // A file may be open to writers where its directory is not.
        if (!existing) throw error;
      }
    }
    return new LocalDraft(await open(path, 'w'), path, path);
  }

  async write(bytes: Buffer, position: number): Promise<void> {
    const write = writeFully(this.#file, bytes, position);
    this.#writes.add(write);
    await write.finally(() => this.#writes.delete(write));
  }

  /** Drops what has been written, so that another attempt can begin. */
  async restart(): Promise<void> {
    await Promise.allSettled(this.#writes);
    if (this.#draftPath !== this.#path) await this.#file.truncate();
  }

  async commit(): Promise<void> {
    await this.#file.close();
    if (this.#draftPath !== this.#path) await rename(this.#draftPath, this.#path);
  }

  async discard(): Promise<void> {
    await Promise.allSettled(this.#writes);
    await this.#file.close().catch(() => {});
    if (this.#draftPath !== this.#path) await unlink(this.#draftPath).catch(() => {});
  }
}
