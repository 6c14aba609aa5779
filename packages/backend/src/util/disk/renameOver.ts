import { renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { syncDirectory } from './syncDirectory.ts';

/** Virus scanners, backups and search indexes hold a file for moments, in which Windows lets nobody replace it. */
const HELD_LIMIT_MS = 2000;
const RETRY_MS = 50;

/**
 * Puts a file in the place of another, as soon as nobody holds that, and resolves when the disk knows it. The caller has
 * synced the content: a disk that learns of the name first is left with an empty file by a power failure, and with nothing
 * of the old one.
 */
export async function renameOver(source: string, target: string): Promise<void> {
  const isHeld = startPatience();
  while (true) {
    try {
      await rename(source, target);
      return await syncDirectory(dirname(target));
    } catch (error) {
      if (!isHeld(error)) throw error;
    }
    await sleep(RETRY_MS);
  }
}

/** The same for whoever cannot wait in another way. The directory is the caller's to sync. */
export function renameOverSync(source: string, target: string): void {
  const isHeld = startPatience();
  while (true) {
    try {
      renameSync(source, target);
      return;
    } catch (error) {
      if (!isHeld(error)) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_MS);
  }
}

/** Answers whether a failure may pass yet; elsewhere the same codes mean that somebody lacks the right. */
function startPatience(): (error: unknown) => boolean {
  const end = performance.now() + HELD_LIMIT_MS;
  return (error) => {
    const { code = '' } = error as NodeJS.ErrnoException;
    return (
      process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code) && performance.now() < end
    );
  };
}
