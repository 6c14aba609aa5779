import { isAbsolute } from 'node:path';
import { withTimeLimit } from '../../../../util/async/withTimeLimit.ts';
import { draftName } from '../../../../util/disk/draftName.ts';
import { DiskThreads } from '../../../terminal/local/DiskThreads.ts';
import type { FileCopyProgress, FileStat } from '../../../terminal/TerminalBackend.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { joinPathForOs, parentPathForOs } from '../../osPaths.ts';
import type { TransferNode } from '../planning/scanTree.ts';
import type { TransferCancellation } from '../transferCancellation.ts';
import type { TransferSide } from '../transferSides.ts';
import { readByCommand } from './readByCommand.ts';

/** How long a failed copy waits for its remainder to be gone; on a dead line the removal goes on alone. */
const REMOVAL_WAIT_MS = 1000;

export const SMALL_FILE_BYTES = 128 * 1024;
/** So many are copied sooner than a thread for batches has started. */
const FEW_FILES = 16;
const OWNER_MAY_WRITE = 0o200;

export interface CopyRoute {
  terminals: TerminalService;
  source: TransferSide;
  target: TransferSide;
  chunkSize: number;
  cancellation: TransferCancellation;
}

type OnBytes = (bytesWritten: number) => void;

/** Copies single files along the fastest road between two tabs. A file has its name only once it is whole. */
export class FileCopier {
  readonly #route: CopyRoute;
  readonly #diskThreads = new DiskThreads();
  #copied = 0;

  constructor(route: CopyRoute) {
    this.#route = route;
  }

  async copy(file: TransferNode, targetPath: string, existing: FileStat, onBytes: OnBytes): Promise<void> {
    const { terminals, target } = this.#route;
    const draftPath = joinPathForOs(parentPathForOs(targetPath, target.os), draftName(), target.os);
    try {
      if (file.size <= 0) return await this.#copyWithoutSize(file, draftPath, targetPath, existing, onBytes);
      // Every road replaces an earlier file by itself, and keeps its access rights.
      if (existing.exists && !existing.isDirectory) return await this.#copyContent(file, targetPath, onBytes);
      if (!existing.exists && (await this.#copyInBatch(file, draftPath, targetPath, onBytes))) return;
      await this.#copyContent(file, draftPath, onBytes);
      await this.#nameDraft(draftPath, targetPath, existing);
    } catch (error) {
      // A step that was abandoned may still change files.
      const removal = this.#route.cancellation
        .settled()
        .then(() => terminals.deletePath(target.terminalId, draftPath));
      // The draft may never have been created, or its tab may be gone.
      await withTimeLimit(removal, REMOVAL_WAIT_MS, '').catch(() => {});
      throw error;
    }
  }

  /** A file without a size is empty, or made up by the system while it is read, as those in /proc are. */
  async #copyWithoutSize(
    { sourcePath, mode }: TransferNode,
    draftPath: string,
    targetPath: string,
    existing: FileStat,
    onBytes: OnBytes,
  ): Promise<void> {
    const { terminals, source, target, cancellation } = this.#route;
    const content = await cancellation.awaitWithCancellation(() =>
      terminals.readFile(source.terminalId, sourcePath),
    );
    const write = (path: string) =>
      cancellation.awaitWithCancellation(() => terminals.writeFileBytes(target.terminalId, path, content));
    const create = (path: string, rights = mode) =>
      cancellation.awaitWithCancellation(() => terminals.createFile(target.terminalId, path, rights));
    if (existing.exists && !existing.isDirectory) {
      await write(targetPath);
    } else if (content.length === 0) {
      if (existing.isDirectory) await this.#removeExisting(targetPath);
      await create(targetPath);
    } else {
      // Most of the system's own files may only be read, and only root could write to such a draft.
      await create(draftPath, mode && mode | OWNER_MAY_WRITE);
      await write(draftPath);
      await this.#nameDraft(draftPath, targetPath, existing);
    }
    onBytes(content.length);
  }

  async #nameDraft(draftPath: string, targetPath: string, existing: FileStat): Promise<void> {
    const { terminals, target, cancellation } = this.#route;
    const rename = () => terminals.renamePath(target.terminalId, draftPath, targetPath);
    if (!existing.exists) return cancellation.awaitWithCancellation(rename);
    cancellation.check();
    await this.#removeExisting(targetPath);
    // A cancel comes too late once the name has been cleared.
    await rename();
  }

  async #removeExisting(targetPath: string): Promise<void> {
    const { terminals, target } = this.#route;
    const remove = () => terminals.deletePath(target.terminalId, targetPath, { recursive: true });
    // An entry that goes away meanwhile, or that a server lists twice, ends the first attempt.
    await remove().catch(remove);
  }

  /** The short cut for many small files within this machine; answers false when it is not taken. */
  async #copyInBatch(
    file: TransferNode,
    draftPath: string,
    targetPath: string,
    onBytes: OnBytes,
  ): Promise<boolean> {
    const { source, target, cancellation } = this.#route;
    const isLocal =
      source.type === 'local' && target.type === 'local' && [file.sourcePath, targetPath].every(isAbsolute);
    if (!isLocal || file.size > SMALL_FILE_BYTES || this.#copied++ < FEW_FILES) return false;
    const size = await cancellation.awaitWithCancellation(() =>
      this.#diskThreads.run('copySmallFile', file.sourcePath, draftPath, targetPath),
    );
    if (size !== undefined) onBytes(size);
    return size !== undefined;
  }

  async #copyContent(file: TransferNode, targetPath: string, onBytes: OnBytes): Promise<void> {
    if (await this.#copyWhole(file, targetPath, onBytes)) return;
    const { terminals, target, cancellation } = this.#route;
    const pieces = this.#readPieces(file, onBytes);
    await cancellation.awaitWithCancellation(() =>
      terminals.receiveFile(target.terminalId, targetPath, pieces, file.mode ?? 0o666),
    );
  }

  /** Lets a backend copy the whole file by itself; answers false when neither can. */
  async #copyWhole(file: TransferNode, targetPath: string, onBytes: OnBytes): Promise<boolean> {
    const { terminals, source, target, cancellation } = this.#route;
    const options = {
      signal: cancellation.signal,
      onProgress: ({ bytesTransferred }: FileCopyProgress) => {
        // An abandoned copy may still report while it ends.
        if (!cancellation.signal?.aborted) onBytes(bytesTransferred);
      },
    };
    const result = await cancellation.awaitWithCancellation(async () => {
      if (source.type === 'local' && (target.type === 'local' || target.type === 'ssh')) {
        return terminals.uploadFileFromLocalPath(target.terminalId, file.sourcePath, targetPath, options);
      }
      if (source.type === 'ssh' && target.type === 'local') {
        return terminals.downloadFileToLocalPath(source.terminalId, file.sourcePath, targetPath, options);
      }
      return null;
    });
    if (!result) return false;
    onBytes(result.totalBytes);
    return true;
  }

  /** Reads a remote file by a command where that is faster, and what that has not brought chunk by chunk. */
  async *#readPieces(file: TransferNode, onBytes: OnBytes): AsyncGenerator<Uint8Array> {
    let offset = 0;
    for (const read of [() => this.#tryDirectSshToSshTransfer(file), () => this.#relay(file, offset)]) {
      for await (const piece of read()) {
        yield piece;
        this.#route.cancellation.check();
        offset += piece.length;
        onBytes(offset);
      }
      if (offset >= file.size) return;
    }
  }

  /** What a command prints of the file, as far as that goes well. */
  async *#tryDirectSshToSshTransfer(file: TransferNode): AsyncGenerator<Uint8Array> {
    const { source, target, chunkSize, cancellation, terminals } = this.#route;
    const isPossible = [source, target].every(({ type, os }) => type === 'ssh' && os === 'unix');
    // The relay has read a small file before a command would have started.
    if (!isPossible || file.size <= chunkSize) return;
    let missing = file.size;
    try {
      for await (const piece of readByCommand(terminals, source, file.sourcePath, chunkSize, cancellation)) {
        // What a log has gained since the scan stays out, as it does in the relay.
        yield piece.subarray(0, missing);
        missing -= piece.length;
        if (missing <= 0) return;
      }
    } catch {
      // The relay goes on from here, and has the better words for a failure.
    }
  }

  async *#relay(file: TransferNode, from: number): AsyncGenerator<Uint8Array> {
    const { terminals, source, chunkSize, cancellation } = this.#route;
    let totalSizeHint = file.size;
    for (let offset = from, eof = false; !eof; ) {
      const read = await cancellation.awaitWithCancellation(() =>
        terminals.readFileChunk(source.terminalId, file.sourcePath, offset, chunkSize, { totalSizeHint }),
      );
      if (read.bytesRead === 0 && !read.eof) {
        throw new Error(`Unexpected zero-length chunk while copying file: ${file.sourcePath}`);
      }
      if (read.bytesRead > 0) yield read.chunk;
      totalSizeHint = read.totalSize;
      offset = read.nextOffset;
      eof = read.eof;
    }
  }
}
