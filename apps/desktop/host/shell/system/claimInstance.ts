import { accessSync, constants, mkdirSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Listeners } from '@tovrel/shared/Listeners.ts';
import { logger } from '@tovrel/shared/logger.ts';
import { messageOf } from '@tovrel/shared/messageOf.ts';

const log = logger('Main');

const SQLITE_BUSY = 5;
const KNOCK_FILE = 'knock';

export interface Instance {
  /** Another start has found this one in its place. */
  readonly knocked: Listeners;
}

/**
 * Makes this process the only host of the user-data directory, or knocks at the one that is and answers nothing.
 * SQLite's lock is the system's own: it goes with its process however that ends, so it is never stale.
 */
export function claimInstance(userDataDir: string): Instance | undefined {
  const folder = join(userDataDir, 'instance');
  requireWritable(userDataDir, folder);
  const lock = new DatabaseSync(join(folder, 'lock'));
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    writeFileSync(join(folder, KNOCK_FILE), String(process.pid));
    return undefined;
  }
  process.once('exit', () => lock.close());

  const knocked = new Listeners();
  log.attempt('Listening for further starts', undefined, () => {
    watch(folder, { persistent: false }, (_event, name) => name === KNOCK_FILE && knocked.notify());
  });
  return { knocked };
}

/** SQLite and the browser would fail later, in words that name neither the folder nor the cure. */
function requireWritable(userDataDir: string, folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    for (const path of [userDataDir, folder]) accessSync(path, constants.W_OK);
  } catch (error) {
    const cure = 'Make it writable, or name another place in XDG_CONFIG_HOME';
    throw new Error(
      `its data belongs in ${userDataDir}, which cannot be written (${messageOf(error)}). ${cure}.`,
    );
  }
}
