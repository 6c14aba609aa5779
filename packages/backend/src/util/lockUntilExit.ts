import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const SQLITE_BUSY = 5;

/** A database that nobody refers to is closed, and its lock with it. */
const held: DatabaseSync[] = [];

/**
 * Locks the file for the rest of this process's life; false when another process has it.
 * SQLite's lock is the system's own: it goes with its process however that ends, so it is never stale.
 */
export function lockUntilExit(path: string): boolean {
  const lock = new DatabaseSync(path);
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw new Error(`${path} cannot be locked: ${messageOf(error)}`, { cause: error });
  }
  held.push(lock);
  return true;
}

/** Lets others have the locks of a process that has nothing left to do but to end, which may take it long. */
export function releaseLocks(): void {
  for (const lock of held.splice(0)) lock.close();
}
