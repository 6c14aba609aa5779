import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { draftName } from './disk/draftName.ts';

const SQLITE_BUSY = 5;

/** A database that nobody refers to is closed, and its lock with it. */
const held: DatabaseSync[] = [];

/**
 * Locks the file for the rest of this process's life; false when another process has it.
 * SQLite's lock is the system's own: it goes with its process however that ends, so it is never stale.
 */
export function lockUntilExit(path: string): boolean {
  const lock = tryToLock(path);
  if (lock) held.push(lock);
  else requireLocks(dirname(path));
  return lock !== undefined;
}

/** Lets others have the locks of a process that has nothing left to do but to end, which may take it long. */
export function releaseLocks(): void {
  for (const lock of held.splice(0)) lock.close();
}

function tryToLock(path: string): DatabaseSync | undefined {
  const lock = new DatabaseSync(path);
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return undefined;
    throw new Error(`${path} cannot be locked: ${messageOf(error)}`, { cause: error });
  }
}

/** Fails where even a file that nobody else knows is refused: that tells of the drive, and not of another process. */
function requireLocks(directory: string): void {
  const path = join(directory, draftName());
  try {
    const lock = tryToLock(path);
    if (!lock)
      throw new Error(`no file in ${directory} can be locked. An SMB share needs the mount option "nobrl"`);
    lock.close();
  } finally {
    rmSync(path, { force: true });
  }
}
