import { closeSync, fsyncSync, openSync } from 'node:fs';
import { open } from 'node:fs/promises';

/** Has the disk know the names in a directory, as far as the system lets it. */
export async function syncDirectory(path: string): Promise<void> {
  try {
    await using directory = await open(path);
    await directory.sync();
  } catch (error) {
    refuseLoss(error);
  }
}

/** The same for whoever cannot wait in another way. */
export function syncDirectorySync(path: string): void {
  try {
    const directory = openSync(path, 'r');
    try {
      fsyncSync(directory);
    } finally {
      closeSync(directory);
    }
  } catch (error) {
    refuseLoss(error);
  }
}

/** Windows, some network drives, and directories that only let their files be written sync no names for anybody. */
function refuseLoss(error: unknown): void {
  if ((error as NodeJS.ErrnoException).code === 'EIO') throw error;
}
