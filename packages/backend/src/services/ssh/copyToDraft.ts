import type { SftpTransferProfile } from './SftpAdaptiveTransferTuner.ts';

export interface CopySource {
  /** Reads into `buffer` from `position` on; answers 0 only at the end. */
  read(buffer: Buffer, position: number): Promise<number>;
}

/** A file that is being written. */
export interface Draft {
  write(bytes: Buffer, position: number): Promise<void>;
  /** Completes the file; `content` is all of it when nothing has been written yet. */
  commit(content?: Buffer): Promise<void>;
}

export interface CopyRun {
  size: number;
  signal: AbortSignal;
  /** Told the bytes done so far. */
  onBytes: (bytes: number) => void;
}

const STREAM_PIECE_BYTES = 512 * 1024;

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
    const buffer = Buffer.allocUnsafe(Math.min(profile.chunkSize, size));
    while (next < size) {
      const position = next;
      const piece = buffer.subarray(0, Math.min(buffer.length, size - position));
      next += piece.length;
      await readFully(source, piece, position);
      stop.throwIfAborted();
      await draft.write(piece, position);
      stop.throwIfAborted();
      bytesDone += piece.length;
      onBytes(bytesDone);
    }
  };
  const workers = Math.min(profile.concurrency, Math.ceil(size / profile.chunkSize));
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
  const buffer = Buffer.allocUnsafe(STREAM_PIECE_BYTES);
  let position = 0;
  while (true) {
    const count = await untilAborted(source.read(buffer, position), signal);
    if (count === 0) return;
    await untilAborted(draft.write(buffer.subarray(0, count), position), signal);
    position += count;
    onBytes(position);
  }
}

async function readFully(source: CopySource, piece: Buffer, position: number): Promise<void> {
  for (let filled = 0; filled < piece.length; ) {
    const count = await source.read(piece.subarray(filled), position + filled);
    if (count === 0) throw new Error('The file became shorter while it was copied.');
    filled += count;
  }
}

/** The promise's outcome, or a failure as soon as the signal fires: a dead line answers no request. */
function untilAborted<T>(promise: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(signal.reason);
    if (signal.aborted) onAbort();
    else signal.addEventListener('abort', onAbort, { once: true });
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort));
  });
}
