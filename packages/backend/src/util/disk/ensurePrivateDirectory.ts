import { mkdirSync, readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { takeFromOthers } from './closeToOthers.ts';

/**
 * Makes a directory for its owner alone; new ones around it are as usual. One that was made for it, as service managers and
 * containers do, is closed to others as long as it is empty. After that, it may hold what is theirs.
 */
export function ensurePrivateDirectory(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  mkdirSync(path, { recursive: true, mode: 0o700 });
  if (readdirSync(path).length === 0) takeFromOthers(path);
}
