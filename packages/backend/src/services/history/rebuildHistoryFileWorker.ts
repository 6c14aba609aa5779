import { workerData } from 'node:worker_threads';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';

const { filePath, draftPath }: { filePath: string; draftPath: string } = workerData;
const database = openSqliteDatabase(filePath);
// Fails while another program has the file open: what that writes, and its log, belong to the file that would be replaced.
database.pragma('journal_mode = DELETE');
database.pragma('auto_vacuum = INCREMENTAL');
database.prepare('VACUUM INTO ?').run(draftPath);
database.close();
