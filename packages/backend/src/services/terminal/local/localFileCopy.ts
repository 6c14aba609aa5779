import { type FileHandle, stat } from 'node:fs/promises';
import type { FileCopyOptions } from '../TerminalBackend.ts';
import { LocalDraft } from './LocalDraft.ts';
import { openWithStatus } from './localFileHandles.ts';

const PIECE_BYTES = 512 * 1024;
const ZEROS = Buffer.alloc(PIECE_BYTES);
/** In which the status of a file counts the room that it takes, whatever the disk's own blocks are. */
const STATUS_BLOCK_BYTES = 512;
/** Smaller files are copied in the time that it takes to ask for a clone. */
const SMALLEST_CLONE_BYTES = PIECE_BYTES;
/** Files that the system makes up while they are read claim to be empty. */
const SMALLEST_PIECE_BYTES = 4096;

/** Copies a whole file on this machine. A copy that fails or is aborted leaves an earlier target as it was. */
export async function copyLocalFile(
  sourcePath: string,
  targetPath: string,
  { signal, onProgress }: FileCopyOptions = {},
): Promise<{ totalBytes: number }> {
  signal?.throwIfAborted();
  const { file, status } = await openWithStatus(sourcePath);
  await using source = file;
  const { size: totalBytes, mode, blocks } = status;
  const target =
    (await LocalDraft.createNew(targetPath, mode)) ?? (await replaceOther(targetPath, sourcePath));
  try {
    const isCloned = totalBytes >= SMALLEST_CLONE_BYTES && (await target.clone(source));
    if (!isCloned) {
      const hasHoles = !target.isInPlace && blocks * STATUS_BLOCK_BYTES < totalBytes;
      const end = await copyContent(source, totalBytes, target, hasHoles, (bytesTransferred) => {
        signal?.throwIfAborted();
        onProgress?.({ bytesTransferred, totalBytes, eof: bytesTransferred >= totalBytes });
      });
      if (hasHoles) await target.setLength(end);
    }
    signal?.throwIfAborted();
    await target.commit();
  } catch (error) {
    await target.discard();
    throw error;
  }
  onProgress?.({ bytesTransferred: totalBytes, totalBytes, eof: true });
  return { totalBytes };
}

async function replaceOther(targetPath: string, sourcePath: string): Promise<LocalDraft> {
  const [target, source] = await Promise.all(
    [targetPath, sourcePath].map((path) => stat(path, { bigint: true }).catch(() => undefined)),
  );
  if (source && source.dev === target?.dev && source.ino === target.ino) {
    throw new Error(`${sourcePath} and ${targetPath} are the same file.`);
  }
  return LocalDraft.replace(targetPath);
}

/**
 * Reads each piece while the one before it is written, and answers where the last one ends. A disk image may be many times
 * as large as what it holds: of a file with holes, pieces of nothing but zeros are left out, so that its copy has them too.
 */
async function copyContent(
  source: FileHandle,
  size: number,
  target: LocalDraft,
  hasHoles: boolean,
  onBytes: (bytesWritten: number) => void,
): Promise<number> {
  // The end of a small file shows in its first read, which asks for more than there is.
  const pieceBytes = Math.min(PIECE_BYTES, Math.max(SMALLEST_PIECE_BYTES, size + 1));
  const read = (buffer: Buffer, position: number) => source.read(buffer, 0, pieceBytes, position);
  let position = 0;
  let piece = await read(Buffer.allocUnsafe(pieceBytes), 0);
  let spare: Buffer = Buffer.allocUnsafe(pieceBytes);
  while (piece.bytesRead > 0) {
    const { buffer, bytesRead } = piece;
    const end = position + bytesRead;
    const isWhole = bytesRead < pieceBytes && end === size;
    const bytes = buffer.subarray(0, bytesRead);
    const isHole = hasHoles && bytes.equals(ZEROS.subarray(0, bytesRead));
    const [next] = await Promise.all([
      isWhole ? undefined : read(spare, end),
      isHole ? undefined : target.write(bytes, position),
    ]);
    onBytes(end);
    if (!next) return end;
    position = end;
    spare = buffer;
    piece = next;
  }
  return position;
}
