// Builds the desktop's pages when their sources have changed. Any number of these may run at once.
import { createHash } from 'node:crypto';
import {
  accessSync,
  constants,
  globSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { root } from './machine.mjs';

const SOURCES = ['apps/desktop/{pages,bridge}/**', 'packages/shared/src/**', 'package-lock.json'];
const TURN_WAIT_MS = 600_000;

const dist = join(root, 'apps/desktop/dist');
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

function isBuilt() {
  try {
    return readFileSync(stampPath, 'utf8') === fingerprint();
  } catch {
    // There is no stamp yet, or another build has just taken it away.
    return false;
  }
}

function requireWritable() {
  try {
    mkdirSync(dist, { recursive: true });
    accessSync(dist, constants.W_OK);
  } catch ({ message }) {
    console.error(
      `The pages have to be built, but ${dist} cannot be written (${message}). ` +
        'Let the owner of this folder run "npm start" once, or take a copy of your own.',
    );
    process.exit(1);
  }
}

// Nothing is written when nothing has changed: the installation may belong to another user.
if (!isBuilt()) {
  requireWritable();
  // SQLite's lock goes with its process, so a build that was killed holds up no other.
  using turn = new DatabaseSync(join(dist, 'lock'), { timeout: TURN_WAIT_MS });
  turn.exec('BEGIN EXCLUSIVE');
  if (!isBuilt()) {
    console.log('Building the pages …');
    rmSync(stampPath, { force: true });
    const sources = fingerprint();
    const { build } = await import('vite');
    await build({ configFile: join(root, 'apps/desktop/pages/vite.config.ts'), logLevel: 'warn' });
    writeFileSync(stampPath, sources);
  }
}
