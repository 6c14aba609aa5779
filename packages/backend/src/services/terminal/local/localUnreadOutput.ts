import type { PtyLine } from './ptyLine.ts';

/** Time for what the system still holds to arrive once reading goes on; background jobs may keep the line open. */
const LAST_READ_MS = 200;

/**
 * Lets the last output of a shell that ends while its reading is paused wait for the reader. node-pty closes the
 * line a moment after the shell's end, read or not, and offers no way to hold that back.
 */
export function keepUnreadOutput({ stream }: PtyLine): void {
  const close = stream.destroy;
  stream.destroy = (error) => {
    if (!stream.isPaused()) return close.call(stream, error);
    stream.once('resume', () => setTimeout(() => stream.destroy(error), LAST_READ_MS));
    return stream;
  };
}
