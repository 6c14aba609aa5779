import { Readable } from 'node:stream';
import type { IPty } from '@lydell/node-pty';

/** Time for what the system still holds to arrive once reading goes on; background jobs may keep the line open. */
const LAST_READ_MS = 200;

/**
 * Lets the last output of a shell that ends while its reading is paused wait for the reader. node-pty closes the
 * line a moment after the shell's end, read or not, and offers no way to hold that back.
 */
export function keepUnreadOutput(pty: IPty): void {
  const line: unknown = Reflect.get(pty, '_socket');
  if (process.platform === 'win32' || !(line instanceof Readable)) return;
  const close = line.destroy;
  line.destroy = (error) => {
    if (!line.isPaused()) return close.call(line, error);
    line.once('resume', () => setTimeout(() => line.destroy(error), LAST_READ_MS));
    return line;
  };
}
