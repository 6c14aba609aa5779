import { accessSync, constants, existsSync, mkdirSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { lockUntilExit } from '@tovrel/backend/util/lockUntilExit.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const log = logger('Main');

/** A further start puts it down, and the host that runs takes it away as an answer. */
const KNOCK_FILE = 'knock';
const KNOCK_INTERVAL_MS = 50;
/** Longer than a host takes to end in order. */
const ANSWER_LIMIT_MS = 40_000;

export interface Instance {
  /** Another start has found this one in its place. */
  readonly knocked: Listeners;
  /** Leaves further starts without an answer: they take this one's place as soon as its process has ended. */
  leave(): void;
}

/** Makes this process the only host of the user-data directory; undefined when another one has answered its knock. */
export async function claimInstance(userDataDir: string): Promise<Instance | undefined> {
  const folder = join(userDataDir, 'instance');
  requireWritable(userDataDir, folder);
  const [lock, knock] = [join(folder, 'lock'), join(folder, KNOCK_FILE)];
  if (lockUntilExit(lock)) return awaitKnocks(folder);

  writeFileSync(knock, String(process.pid));
  const deadline = performance.now() + ANSWER_LIMIT_MS;
  while (existsSync(knock)) {
    if (performance.now() > deadline)
      throw new Error('it is running already, but does not answer. End that one first.');
    await delay(KNOCK_INTERVAL_MS);
    if (lockUntilExit(lock)) return awaitKnocks(folder);
  }
  return undefined;
}

function awaitKnocks(folder: string): Instance {
  const knock = join(folder, KNOCK_FILE);
  const knocked = new Listeners();
  const answer = () => {
    if (!existsSync(knock)) return;
    rmSync(knock, { force: true });
    knocked.notify();
  };
  const watcher = log.attempt('Listening for further starts', undefined, () =>
    watch(folder, { persistent: false }, answer),
  );
  // Another start may wait already, as when several have met an ending host.
  answer();
  return { knocked, leave: () => watcher?.close() };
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
