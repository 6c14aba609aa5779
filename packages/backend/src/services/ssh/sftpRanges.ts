import type { SFTPWrapper } from 'ssh2';
import { mapConcurrently } from '../../util/mapConcurrently.ts';
import { sftpReadDirect, sftpWrite } from './sftpRequests.ts';

/** Largest single read request of a file read in parts. */
export const MAX_SFTP_READ_REQUEST_BYTES = 65_536;

/** Every server takes this much in one write; more only saves a little work on fast lines. */
const WRITE_REQUEST_BYTES = 32_768;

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
  const filled = await mapConcurrently(
    pieces(length, MAX_SFTP_READ_REQUEST_BYTES),
    REQUESTS_AT_ONCE,
    async ({ start, size }) => {
      let count = 0;
      while (count < size) {
        const read = await sftpReadDirect(
          sftp,
          handle,
          bytes,
          start + count,
          size - count,
          position + start + count,
        );
        if (read === 0) return start + count;
        count += read;
      }
      return length;
    },
  );
  return bytes.subarray(0, Math.min(length, ...filled));
}

/** Writes all of `bytes` at `position`. */
export async function writeRange(
  sftp: SFTPWrapper,
  handle: Buffer,
  bytes: Uint8Array,
  position: number,
): Promise<void> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  await mapConcurrently(pieces(bytes.length, WRITE_REQUEST_BYTES), REQUESTS_AT_ONCE, ({ start, size }) =>
    sftpWrite(sftp, handle, buffer, start, size, position + start),
  );
}

function pieces(length: number, pieceBytes: number): { start: number; size: number }[] {
  return Array.from({ length: Math.ceil(length / pieceBytes) }, (_, index) => {
    const start = index * pieceBytes;
    return { start, size: Math.min(pieceBytes, length - start) };
  });
}
