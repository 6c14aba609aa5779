import { rm } from 'node:fs/promises';

/** Removes a directory in which a dying process may still write: unlike `rmSync`, this pauses before it tries again. */
export function removeDirectory(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 10 });
}
