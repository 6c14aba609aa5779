import type { SFTPWrapper } from 'ssh2';
import { mapConcurrently } from '../../../util/async/mapConcurrently.ts';
import { sftpReadDirect, sftpWrite } from './sftpRequests.ts';

/** Largest single read request of a file read in parts. */
const MAX_SFTP_READ_REQUEST_BYTES = 65_536;

/** Every server takes this much in one write; ssh2 cuts what is larger and sends its rest after the first answer. */
const WRITE_REQUEST_BYTES = 30_720;

/** Requests under way at once: enough for 100 MB/s at 40 ms, little enough to leave the line to the shell. */
const REQUESTS_AT_ONCE = 64;

/** Reads up to `length` bytes from `position` on; fewer when the file ends before. */
export async function readRange(
  sftp: SFTPWrapper,
  handle: Buffer,
  position: number,
  length: number,
): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(length);
  return bytes.subarray(0, await fillRange(sftp, handle, bytes, position));
}

/** Reads into `buffer` from `position` on; answers how much of it the file has filled. */
export async function fillRange(
  sftp: SFTPWrapper,
  handle: Buffer,
  buffer: Buffer,
  position: number,
  requestBytes = MAX_SFTP_READ_REQUEST_BYTES,
): Promise<number> {
  const requests = pieces(buffer.length, requestBytes);
  const filled = await mapConcurrently(requests, REQUESTS_AT_ONCE, async ({ start, size }) => {
    const end = start + size;
    for (let next = start; next < end; ) {
      const count = await sftpReadDirect(sftp, handle, buffer, next, end - next, position + next);
      if (count === 0) return next;
      next += count;
    }
    return buffer.length;
  });
  return Math.min(buffer.length, ...filled);
}

/** Writes all of `bytes` at `position`. */
export async function writeRange(
  sftp: SFTPWrapper,
  handle: Buffer,
  bytes: Uint8Array,
  position: number,
  requestBytes = WRITE_REQUEST_BYTES,
): Promise<void> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  await mapConcurrently(pieces(bytes.length, requestBytes), REQUESTS_AT_ONCE, ({ start, size }) =>
    sftpWrite(sftp, handle, buffer, start, size, position + start),
  );
}

function pieces(length: number, pieceBytes: number): { start: number; size: number }[] {
  return Array.from({ length: Math.ceil(length / pieceBytes) }, (_, index) => {
    const start = index * pieceBytes;
    return { start, size: Math.min(pieceBytes, length - start) };
  });
}
