import { chmodSync, mkdirSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { renameOverSync } from './renameOver.ts';

export interface ReplaceFileOptions {
  /** Waits until the text has reached the disk, so that it also outlives a power failure. */
  flush?: boolean;
  /** The access rights that the file shall have from now on. */
  mode?: number;
}

/**
 * Puts `text` in place of the file's content, creating its directory when missing. A reader, and whoever comes after
 * a crash or a full disk, finds either the old or the new text, whole. Links stay as they are, and so do the access
 * rights unless others are given.
 */
export function replaceFileSync(path: string, text: string, options: ReplaceFileOptions = {}): void {
  mkdirSync(dirname(path), { recursive: true });
  const replaced = statSync(path, { throwIfNoEntry: false });
  const target = replaced ? realpathSync(path) : path;
  const mode = options.mode ?? replaced?.mode;
  const draft = `${target}.tmp-${process.pid}-${Date.now()}`;
  try {
    writeFileSync(draft, text, { flush: options.flush, mode });
    // The process's mask may have taken rights away.
    if (mode !== undefined) chmodSync(draft, mode);
    renameOverSync(draft, target);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
