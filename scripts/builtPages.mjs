// Tells whether the desktop's pages are built from their present sources.
import { createHash } from 'node:crypto';
import { globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './machine.mjs';

const SOURCES = ['apps/desktop/{pages,bridge}/**', 'packages/shared/src/**', 'package-lock.json'];

export const dist = join(root, 'apps/desktop/dist');
const stampPath = join(dist, 'sources');

function fingerprint() {
  const hash = createHash('sha256');
  for (const path of globSync(SOURCES, { cwd: root }).sort()) {
    const status = statSync(join(root, path));
    if (status.isFile() && !path.endsWith('.test.ts'))
      hash.update(`${path} ${status.size} ${status.mtimeMs}\n`);
  }
  return hash.digest('hex');
}

export function arePagesBuilt() {
  try {
    return readFileSync(stampPath, 'utf8') === fingerprint();
  } catch {
    // There is no stamp yet, or another build has just taken it away.
    return false;
  }
}

/** Marks the pages as built from the sources as they are before `build`. */
export async function stampBuild(build) {
  rmSync(stampPath, { force: true });
  const sources = fingerprint();
  await build();
  writeFileSync(stampPath, sources);
}
