import { chmodSync, renameSync, rmSync, statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';

/** A full disk stops more than this program. */
const ROOM_TO_LEAVE_BYTES = 256 * 1024 * 1024;

/** Whether the file was made before deleted chats gave their room back, and there is room to build it anew. */
export function canRebuildHistoryFile(filePath: string): boolean {
  const database = openSqliteDatabase(filePath, { readonly: true });
  try {
    const mode = database.prepare<{ auto_vacuum: number }>('PRAGMA auto_vacuum').get();
    if (mode?.auto_vacuum !== 0) return false;
  } finally {
    database.close();
  }
  const { bavail, bsize } = statfsSync(dirname(filePath));
  return bavail * bsize > statSync(filePath).size + ROOM_TO_LEAVE_BYTES;
}

/** Builds the file anew, without the room of deleted chats, in a thread of its own: a year's chats take many seconds. */
export async function rebuildHistoryFile(filePath: string): Promise<void> {
  const draftPath = `${filePath}.rebuilt`;
  rmSync(draftPath, { force: true });
  try {
    const worker = new Worker(new URL('./rebuildHistoryFileWorker.ts', import.meta.url), {
      workerData: { filePath, draftPath },
      execArgv: [],
    });
    await new Promise((resolve, reject) => worker.once('exit', resolve).once('error', reject));
    chmodSync(draftPath, statSync(filePath).mode);
    renameSync(draftPath, filePath);
  } finally {
    rmSync(draftPath, { force: true });
  }
}
