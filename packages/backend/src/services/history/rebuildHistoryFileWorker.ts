import { workerData } from 'node:worker_threads';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';

const { filePath, draftPath }: { filePath: string; draftPath: string } = workerData;
const database = openSqliteDatabase(filePath);
// The log holds changes that only the main file takes along.
database.dropOldVersions();
database.pragma('auto_vacuum = INCREMENTAL');
database.prepare('VACUUM INTO ?').run(draftPath);
database.close();
