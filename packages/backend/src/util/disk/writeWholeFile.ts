import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { draftName } from './draftName.ts';
import { renameOver } from './renameOver.ts';

/**
 * Puts a new file in the place of whatever has that name, a link included; nobody meets it half-written, nor does whoever
 * comes after a power failure.
 */
export async function writeWholeFile(
  path: string,
  content: string | Uint8Array,
  mode = 0o666,
): Promise<void> {
  const draft = join(dirname(path), draftName());
  try {
    await writeFile(draft, content, { mode, flag: 'wx', flush: true });
    await renameOver(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}
