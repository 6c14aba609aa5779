import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';

/** Makes a directory for its owner alone; one that exists stays as it is, and new ones around it are as usual. */
export function ensurePrivateDirectory(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  mkdirSync(path, { recursive: true, mode: 0o700 });
}
