import type { FileHandle } from 'node:fs/promises';
import type { SFTPWrapper } from 'ssh2';
import { forEachUntilFailure } from '../../../util/async/forEachUntilFailure.ts';
import { LocalDraft } from '../../terminal/local/LocalDraft.ts';
import { openWithStatus } from '../../terminal/local/localFileHandles.ts';
import type { FileCopyOptions } from '../../terminal/TerminalBackend.ts';
import type { SshSessions } from '../SshSessions.ts';
import type { ChunkWriteSessions } from './ChunkWriteSessions.ts';
import { type CopyRun, type CopySource, copyToDraft } from './copyToDraft.ts';
import { RemoteDraft } from './RemoteDraft.ts';
import type { RemoteDrafts } from './RemoteDrafts.ts';
import {
  DEFAULT_SFTP_TRANSFER_PROFILES,
  SftpAdaptiveTransferTuner,
  type SftpTransferProfile,
  type TransferDirection,
} from './SftpAdaptiveTransferTuner.ts';
import { fillRange } from './sftpRanges.ts';
import { closeQuietly, SFTP_OPEN, sftpOpen, sftpStat, syncPath } from './sftpRequests.ts';
import type { DedicatedChannel } from './TransferChannels.ts';

const MIB = 1024 * 1024;

/** The pace below which a parallel transfer counts as stuck. */
const FAST_TRANSFER_TIMEOUT_PER_MB_MS = 12_000;
const FAST_TRANSFER_TIMEOUT_MIN_MS = 45_000;
const FAST_TRANSFER_TIMEOUT_MAX_MS = 600_000;

/** Small files cost waits rather than bytes: beside each other on the shared channel, many wait at once. */
const SMALL_FILE_BYTES = 128 * 1024;

/** A server syncs one after the other; these spare it the waits between them. */
const FILES_SYNCED_AT_ONCE = 16;

/** One attempt to copy the whole file on a channel of its own. */
type Attempt = (
  channel: SFTPWrapper,
  profile: SftpTransferProfile | undefined,
  run: CopyRun,
) => Promise<void>;

/**
 * Copies whole files between this machine and a tab's: first in parallel pieces, in the way that has worked best for
 * the endpoint, and if that fails once more as one plain stream.
 */
export class FileTransfers {
  readonly #sessions: SshSessions;
  readonly #writes: ChunkWriteSessions;
  readonly #drafts: RemoteDrafts;
  readonly #tuner = new SftpAdaptiveTransferTuner({
    profiles: DEFAULT_SFTP_TRANSFER_PROFILES,
    preferredProfileId: 'balanced-32x128k',
  });

  constructor(sessions: SshSessions, writes: ChunkWriteSessions, drafts: RemoteDrafts) {
    this.#sessions = sessions;
    this.#writes = writes;
    this.#drafts = drafts;
  }

  async downloadFileToLocalPath(
    ptyId: string,
    sourcePath: string,
    localTargetPath: string,
    options: FileCopyOptions = {},
  ): Promise<{ totalBytes: number }> {
    const { sftp, path } = await this.#sessions.reach(ptyId, sourcePath);
    const { size = 0, mode } = await sftpStat(sftp, path);
    abortIfCancelled(options.signal);

    let draft: LocalDraft | undefined;
    const openDraft = async ({ signal }: CopyRun) => {
      await draft?.discard();
      draft = await LocalDraft.create(localTargetPath, mode);
      // Whoever has given the copy up meanwhile has found no draft to discard.
      if (signal.aborted) await draft.discard();
      return draft;
    };
    try {
      await this.#copy(ptyId, 'download', size, options, async (channel, profile, run) => {
        const handle = await sftpOpen(channel, path, SFTP_OPEN.read);
        try {
          await copyToDraft(remoteSource(channel, handle), openDraft(run), profile, run);
        } finally {
          closeQuietly(channel, handle);
        }
      });
    } catch (error) {
      await draft?.discard();
      abortIfCancelled(options.signal);
      throw error;
    }
    return finish(size, options);
  }

  async uploadFileFromLocalPath(
    ptyId: string,
    localSourcePath: string,
    targetPath: string,
    options: FileCopyOptions = {},
  ): Promise<{ totalBytes: number }> {
    const path = this.#sessions.normalizePath(ptyId, targetPath);
    const { file, status } = await openWithStatus(localSourcePath);
    await using _ = file;
    const { size, mode } = status;
    await this.#writes.close(ptyId, path);
    abortIfCancelled(options.signal);

    let draft: RemoteDraft | undefined;
    const openDraft = async (channel: SFTPWrapper, { signal }: CopyRun) => {
      await draft?.discard(channel);
      draft = await this.#createDraft(ptyId, channel, path, mode);
      if (signal.aborted) await draft.discard(channel);
      return draft;
    };
    try {
      await this.#copy(ptyId, 'upload', size, options, async (channel, profile, run) => {
        try {
          await copyToDraft(localSource(file), openDraft(channel, run), profile, run);
        } catch (error) {
          // Only on their own channel nothing overtakes the writes that are still under way.
          if (draft?.isInPlace) await draft.discard(channel);
          throw error;
        }
      });
    } catch (error) {
      await this.#sessions.getSftp(ptyId).then(
        (sftp) => draft?.discard(sftp),
        () => {},
      );
      abortIfCancelled(options.signal);
      throw error;
    }
    this.#forgetReplacement(ptyId, draft);
    return finish(size, options);
  }

  async receiveFile(
    ptyId: string,
    targetPath: string,
    pieces: AsyncIterable<Uint8Array>,
    mode: number,
  ): Promise<void> {
    const { sftp, path } = await this.#sessions.reach(ptyId, targetPath);
    await this.#writes.close(ptyId, path);
    const draft = await this.#createDraft(ptyId, sftp, path, mode);
    try {
      let position = 0;
      for await (const { buffer, byteOffset, length } of pieces) {
        await draft.write(Buffer.from(buffer, byteOffset, length), position);
        position += length;
      }
      await draft.commit();
    } catch (error) {
      await draft.discard(sftp);
      throw error;
    }
    this.#forgetReplacement(ptyId, draft);
  }

  /** Waits for the server's disk on a channel of its own: a large file takes that longer than other operations can wait. */
  async syncFiles(ptyId: string, paths: readonly string[]): Promise<void> {
    const { sftp, giveBack } = await this.#sessions.createDedicatedSftp(ptyId);
    let isSound = false;
    try {
      await forEachUntilFailure(paths, FILES_SYNCED_AT_ONCE, (path) =>
        syncPath(sftp, this.#sessions.normalizePath(ptyId, path)),
      );
      isSound = true;
    } finally {
      giveBack(isSound);
    }
  }

  async #createDraft(ptyId: string, sftp: SFTPWrapper, path: string, mode: number): Promise<RemoteDraft> {
    this.#drafts.add(ptyId, path);
    const draft = await RemoteDraft.create(sftp, path, mode);
    if (draft.replacementPath) {
      this.#drafts.remove(ptyId, path);
      this.#drafts.add(ptyId, draft.replacementPath);
    }
    return draft;
  }

  #forgetReplacement(ptyId: string, draft: RemoteDraft | undefined): void {
    if (draft?.replacementPath) this.#drafts.remove(ptyId, draft.replacementPath);
  }

  async #copy(
    ptyId: string,
    direction: TransferDirection,
    size: number,
    options: FileCopyOptions,
    attempt: Attempt,
  ): Promise<void> {
    const endpointKey = this.#sessions.getTransferEndpointKey(ptyId);
    const profile = this.#tuner.selectProfile(endpointKey, direction);
    const startedAt = performance.now();
    const isSmall = size <= SMALL_FILE_BYTES;
    const shared = isSmall && (await this.#sessions.getSftp(ptyId).catch(() => undefined));
    const channel = shared
      ? { sftp: shared, giveBack: () => {} }
      : await this.#sessions.createDedicatedSftp(ptyId);
    try {
      // What has no size may still have content, which only its end can tell.
      await runAttempt(attempt, channel, size > 0 ? profile : undefined, size, options);
    } catch {
      abortIfCancelled(options.signal);
      this.#tuner.reportFailure(endpointKey, direction, profile.id);
      await runAttempt(attempt, await this.#sessions.createDedicatedSftp(ptyId), undefined, size, options);
      return;
    }
    this.#tuner.reportSuccess(endpointKey, direction, profile.id, size, performance.now() - startedAt);
  }
}

async function runAttempt(
  attempt: Attempt,
  channel: DedicatedChannel,
  profile: SftpTransferProfile | undefined,
  size: number,
  { signal, onProgress }: FileCopyOptions,
): Promise<void> {
  const pace = profile && new PaceWatch(size);
  const signals = [signal, pace?.signal].filter((each) => each !== undefined);
  let isSound = false;
  try {
    await attempt(channel.sftp, profile, {
      size,
      signal: AbortSignal.any(signals),
      onBytes: (bytes) => {
        if (pace) pace.bytesDone = bytes;
        onProgress?.({ bytesTransferred: bytes, totalBytes: size, eof: bytes >= size });
      },
    });
    isSound = true;
  } finally {
    pace?.stop();
    channel.giveBack(isSound);
  }
}

/** How long a parallel transfer may take before its pace is judged. */
export function getFastTransferTimeoutMs(totalBytes: number): number {
  const startedMib = Math.max(1, Math.ceil(Math.max(0, totalBytes || 0) / MIB));
  return Math.min(
    FAST_TRANSFER_TIMEOUT_MAX_MS,
    Math.max(FAST_TRANSFER_TIMEOUT_MIN_MS, startedMib * FAST_TRANSFER_TIMEOUT_PER_MB_MS),
  );
}

/** Aborts a transfer that is too slow. A large file that keeps the pace takes the time that it needs. */
class PaceWatch {
  readonly #controller = new AbortController();
  readonly #timer: NodeJS.Timeout;
  readonly signal = this.#controller.signal;
  bytesDone = 0;

  constructor(size: number) {
    const periodMs = getFastTransferTimeoutMs(size);
    let expectedBytes = 0;
    this.#timer = setInterval(() => {
      expectedBytes += (periodMs / FAST_TRANSFER_TIMEOUT_PER_MB_MS) * MIB;
      if (this.bytesDone < expectedBytes) this.#controller.abort(new Error('The transfer is stuck.'));
    }, periodMs);
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}

function abortIfCancelled(signal: AbortSignal | undefined): void {
  if (!signal?.aborted) return;
  const error = new Error('Transfer cancelled by user.');
  error.name = 'AbortError';
  throw error;
}

function finish(totalBytes: number, { onProgress }: FileCopyOptions): { totalBytes: number } {
  onProgress?.({ bytesTransferred: totalBytes, totalBytes, eof: true });
  return { totalBytes };
}

function remoteSource(channel: SFTPWrapper, handle: Buffer): CopySource {
  return {
    read: (buffer, position, requestBytes) => fillRange(channel, handle, buffer, position, requestBytes),
  };
}

function localSource(file: FileHandle): CopySource {
  return {
    read: async (buffer, position) => (await file.read(buffer, 0, buffer.length, position)).bytesRead,
  };
}
