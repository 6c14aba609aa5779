import type { Readable } from 'node:stream';

/** Takes exactly `length` bytes from a stream, however they are cut on their way; fails when it ends before. */
export function readBytes(stream: Readable, length: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    if (length === 0) return resolve(Buffer.alloc(0));
    const stop = () => {
      stream.off('readable', take).off('end', lose).off('close', lose);
    };
    const take = () => {
      const bytes: Buffer | null = stream.read(length);
      if (!bytes || bytes.length < length) return;
      stop();
      resolve(bytes);
    };
    const lose = () => {
      stop();
      reject(new Error('The stream has ended.'));
    };
    stream.on('readable', take).on('end', lose).on('close', lose);
    take();
  });
}
