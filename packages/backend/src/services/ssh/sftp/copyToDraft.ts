import { untilAborted } from '../../../util/async/abort.ts';
import type { SftpTransferProfile } from './SftpAdaptiveTransferTuner.ts';

export interface CopySource {
  /**
   * Reads into `buffer` from `position` on; answers 0 only at the end. A remote machine is asked for `requestBytes` at
   * a time, with all requests under way together.
   */
  read(buffer: Buffer, position: number, requestBytes?: number): Promise<number>;
}

/** A file that is being written. */
export interface Draft {
  /** A remote machine gets the bytes in such requests too. */
  write(bytes: Buffer, position: number, requestBytes?: number): Promise<void>;
  /** Completes the file; `content` is all of it when nothing has been written yet. */
  commit(content?: Buffer): Promise<void>;
}

export interface CopyRun {
  size: number;
  signal: AbortSignal;
  /** Told the bytes done so far. */
  onBytes: (bytes: number) => void;
}

/**
 * What a copy reads and writes at once on this machine. Each such step goes through another thread, and waking it
 * costs more than the copying of a small piece.
 */
const BLOCK_BYTES = 512 * 1024;

/** Copies a whole file: in parallel pieces when a profile says how, else as one stream up to the source's end. */
export async function copyToDraft(
  source: CopySource,
  opening: Promise<Draft>,
  profile: SftpTransferProfile | undefined,
  run: CopyRun,
): Promise<void> {
  if (profile && run.size <= profile.chunkSize) return copyAtOnce(source, opening, run);
  const draft = await untilAborted(opening, run.signal);
  if (profile) await copyInParallel(source, draft, profile, run);
  else await copyInSequence(source, draft, run);
  await untilAborted(draft.commit(), run.signal);
}

/** With many small files each wait counts: one is read while its draft opens, and written and closed in one go. */
async function copyAtOnce(
  source: CopySource,
  opening: Promise<Draft>,
  { size, signal, onBytes }: CopyRun,
): Promise<void> {
  const content = Buffer.allocUnsafe(size);
  const reading = readFully(source, content, 0);
  reading.catch(() => {});
  const draft = await untilAborted(opening, signal);
  await untilAborted(reading, signal);
  await untilAborted(draft.commit(content), signal);
  onBytes(size);
}

/** No write begins any more once it has failed or been aborted. */
async function copyInParallel(
  source: CopySource,
  draft: Draft,
  profile: SftpTransferProfile,
  { size, signal, onBytes }: CopyRun,
): Promise<void> {
  const failure = new AbortController();
  const stop = AbortSignal.any([signal, failure.signal]);
  let next = 0;
  let bytesDone = 0;
  const work = async () => {
    const buffer = Buffer.allocUnsafe(Math.min(BLOCK_BYTES, size));
    while (next < size) {
      const position = next;
      const block = buffer.subarray(0, Math.min(buffer.length, size - position));
      next += block.length;
      await readFully(source, block, position, profile.chunkSize);
      stop.throwIfAborted();
      await draft.write(block, position, profile.chunkSize);
      stop.throwIfAborted();
      bytesDone += block.length;
      onBytes(bytesDone);
    }
  };
  const bytesAtOnce = Math.min(profile.concurrency * profile.chunkSize, size);
  const workers = Math.ceil(bytesAtOnce / BLOCK_BYTES);
  try {
    await untilAborted(Promise.all(Array.from({ length: workers }, work)), signal);
  } catch (error) {
    failure.abort(error);
    throw error;
  }
}

async function copyInSequence(
  source: CopySource,
  draft: Draft,
  { signal, onBytes }: Omit<CopyRun, 'size'>,
): Promise<void> {
  const buffer = Buffer.allocUnsafe(BLOCK_BYTES);
  let position = 0;
  while (true) {
    const count = await untilAborted(source.read(buffer, position, BLOCK_BYTES), signal);
    if (count === 0) return;
    await untilAborted(draft.write(buffer.subarray(0, count), position, BLOCK_BYTES), signal);
    position += count;
    onBytes(position);
  }
}

async function readFully(
  source: CopySource,
  block: Buffer,
  position: number,
  requestBytes?: number,
): Promise<void> {
  for (let filled = 0; filled < block.length; ) {
    const count = await source.read(block.subarray(filled), position + filled, requestBytes);
    if (count === 0) throw new Error('The file became shorter while it was copied.');
    filled += count;
  }
}
