import type { SftpTransferProfile } from './SftpAdaptiveTransferTuner.ts';

export interface CopySource {
  /** Reads into `buffer` from `position` on; answers 0 only at the end. */
  read(buffer: Buffer, position: number): Promise<number>;
}

export interface CopyTarget {
  write(bytes: Buffer, position: number): Promise<void>;
}

export interface CopyRun {
  size: number;
  signal: AbortSignal;
  /** Told the bytes done so far. */
  onBytes: (bytes: number) => void;
}

/** Copies `size` bytes in pieces, many at once. No write begins any more once it has failed or been aborted. */
export async function copyInParallel(
  source: CopySource,
  target: CopyTarget,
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
      await target.write(piece, position);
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

/** Copies everything up to the source's end, one piece after another. */
export async function copyInSequence(
  source: CopySource,
  target: CopyTarget,
  pieceBytes: number,
  { signal, onBytes }: Omit<CopyRun, 'size'>,
): Promise<void> {
  const buffer = Buffer.allocUnsafe(pieceBytes);
  let position = 0;
  while (true) {
    const count = await untilAborted(source.read(buffer, position), signal);
    if (count === 0) return;
    await untilAborted(target.write(buffer.subarray(0, count), position), signal);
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
