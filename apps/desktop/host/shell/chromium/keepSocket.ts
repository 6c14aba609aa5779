import { lutimes, readlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Longer than a host runs without an update. */
const YEAR_MS = 365 * 24 * 3_600_000;

/**
 * The browser takes each further window through a socket among the temporary files. Of these a Mac deletes what nobody has
 * used for three days, and Linux for ten; and then the window would open in a second browser on the same profile.
 */
export async function keepSocket(profileDir: string): Promise<void> {
  const socket = await readlink(join(profileDir, 'SingletonSocket')).catch(() => undefined);
  // Windows has another way.
  if (!socket) return;
  const folder = dirname(socket);
  const [now, later] = [new Date(), new Date(Date.now() + YEAR_MS)];
  for (const path of [folder, socket, join(folder, 'SingletonCookie')]) {
    // A snap has temporary files of its own, which nobody else sees.
    await lutimes(path, later, now).catch(() => {});
  }
}
