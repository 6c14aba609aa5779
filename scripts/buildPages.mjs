// Builds the desktop's pages when their sources have changed. Any number of these may run at once.
import { accessSync, constants, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { arePagesBuilt, dist, stampBuild } from './builtPages.mjs';
import { root } from './machine.mjs';

const TURN_WAIT_MS = 600_000;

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
if (!arePagesBuilt()) {
  requireWritable();
  // SQLite's lock goes with its process, so a build that was killed holds up no other.
  using turn = new DatabaseSync(join(dist, 'lock'), { timeout: TURN_WAIT_MS });
  turn.exec('BEGIN EXCLUSIVE');
  if (!arePagesBuilt()) {
    console.log('Building the pages …');
    // A developer's "development" would put libraries into them that work slowly to find mistakes.
    delete process.env.NODE_ENV;
    const { build } = await import('vite');
    const configFile = join(root, 'apps/desktop/pages/vite.config.ts');
    await stampBuild(() => build({ configFile, logLevel: 'warn' }));
  }
}
