import { randomUUID } from 'node:crypto';
import { withTimeLimit } from '../../util/withTimeLimit.ts';
import type { FileCopyProgress, FileStat } from '../terminal/TerminalBackend.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import { joinPathForOs, parentPathForOs } from './osPaths.ts';
import { readByCommand } from './readByCommand.ts';
import type { TransferNode } from './scanTree.ts';
import type { TransferCancellation } from './transferCancellation.ts';
import type { TransferSide } from './transferSides.ts';

/** How long a failed copy waits for its remainder to be gone; on a dead line the removal goes on alone. */
const REMOVAL_WAIT_MS = 1000;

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

  constructor(route: CopyRoute) {
    this.#route = route;
  }

  async copy(file: TransferNode, targetPath: string, existing: FileStat, onBytes: OnBytes): Promise<void> {
    const { terminals, target } = this.#route;
    const draftName = `.${randomUUID().slice(0, 8)}.part`;
    const draftPath = joinPathForOs(parentPathForOs(targetPath, target.os), draftName, target.os);
    try {
      if (file.size <= 0) return await this.#createEmpty(targetPath, existing);
      // A whole-file copy replaces an earlier file by itself and keeps its access rights.
      const replacesFile = existing.exists && !existing.isDirectory;
      if (replacesFile && (await this.#copyWhole(file, targetPath, onBytes))) return;

      if (replacesFile || !(await this.#copyWhole(file, draftPath, onBytes))) {
        const isCopied = await this.#tryDirectSshToSshTransfer(file, draftPath, onBytes);
        if (!isCopied) await this.#relay(file, draftPath, onBytes);
      }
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

  async #createEmpty(targetPath: string, existing: FileStat): Promise<void> {
    const { terminals, target, cancellation } = this.#route;
    if (existing.exists && !existing.isDirectory) {
      return this.#write(targetPath, 0, new Uint8Array(), { truncate: true, close: true });
    }
    if (existing.isDirectory) await this.#removeExisting(targetPath);
    await cancellation.awaitWithCancellation(() => terminals.createFile(target.terminalId, targetPath));
  }

  async #nameDraft(draftPath: string, targetPath: string, existing: FileStat): Promise<void> {
    const { terminals, target, cancellation } = this.#route;
    cancellation.check();
    if (existing.exists) {
      await this.#removeExisting(targetPath);
    } else if (target.type === 'local' && (await terminals.statFile(target.terminalId, targetPath)).exists) {
      // Unlike an SSH server, this machine would replace what somebody else has put there meanwhile.
      throw new Error(`Target path already exists: ${targetPath}`);
    }
    await terminals.renamePath(target.terminalId, draftPath, targetPath);
  }

  async #removeExisting(targetPath: string): Promise<void> {
    const { terminals, target } = this.#route;
    const remove = () => terminals.deletePath(target.terminalId, targetPath, { recursive: true });
    // An entry that goes away meanwhile, or that a server lists twice, ends the first attempt.
    await remove().catch(remove);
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

  /** Sends what a command prints on one machine to the other; answers false when the relay is to copy the file. */
  async #tryDirectSshToSshTransfer(
    file: TransferNode,
    targetPath: string,
    onBytes: OnBytes,
  ): Promise<boolean> {
    const { source, target, chunkSize, cancellation, terminals } = this.#route;
    const isPossible = [source, target].every(({ type, os }) => type === 'ssh' && os === 'unix');
    // The relay has read a small file before a command would have started.
    if (!isPossible || file.size <= chunkSize) return false;
    let offset = 0;
    try {
      for await (const piece of readByCommand(terminals, source, file.sourcePath, chunkSize, cancellation)) {
        // What a log has gained since the scan stays out, as it does in the relay.
        const bytes = piece.subarray(0, file.size - offset);
        const isLast = offset + bytes.length === file.size;
        await this.#write(targetPath, offset, bytes, { truncate: offset === 0, close: isLast });
        offset += bytes.length;
        onBytes(offset);
        if (isLast) return true;
      }
    } catch {
      return false;
    }
    return false;
  }

  async #relay(file: TransferNode, targetPath: string, onBytes: OnBytes): Promise<void> {
    const { terminals, source, chunkSize, cancellation } = this.#route;
    let totalSizeHint = file.size;
    for (let offset = 0, eof = false; !eof; ) {
      const read = await cancellation.awaitWithCancellation(() =>
        terminals.readFileChunk(source.terminalId, file.sourcePath, offset, chunkSize, { totalSizeHint }),
      );
      if (read.bytesRead === 0 && !read.eof) {
        throw new Error(`Unexpected zero-length chunk while copying file: ${file.sourcePath}`);
      }
      if (read.bytesRead > 0) {
        await this.#write(targetPath, offset, read.chunk, { truncate: offset === 0, close: read.eof });
        onBytes(read.nextOffset);
      }
      totalSizeHint = read.totalSize;
      offset = read.nextOffset;
      eof = read.eof;
    }
  }

  async #write(
    path: string,
    offset: number,
    bytes: Uint8Array,
    options: { truncate?: boolean; close?: boolean },
  ): Promise<void> {
    const { terminals, target, cancellation } = this.#route;
    await cancellation.awaitWithCancellation(() =>
      terminals.writeFileChunk(target.terminalId, path, offset, bytes, options),
    );
  }
}
