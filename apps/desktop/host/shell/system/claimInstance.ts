import { accessSync, constants, mkdirSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lockUntilExit } from '@tovrel/backend/util/lockUntilExit.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const log = logger('Main');

const KNOCK_FILE = 'knock';

export interface Instance {
  /** Another start has found this one in its place. */
  readonly knocked: Listeners;
}

/** Makes this process the only host of the user-data directory, or knocks at the one that is and answers nothing. */
export function claimInstance(userDataDir: string): Instance | undefined {
  const folder = join(userDataDir, 'instance');
  requireWritable(userDataDir, folder);
  if (!lockUntilExit(join(folder, 'lock'))) {
    writeFileSync(join(folder, KNOCK_FILE), String(process.pid));
    return undefined;
  }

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
