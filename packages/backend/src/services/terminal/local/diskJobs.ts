import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  renameSync,
  type Stats,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { parentPort } from 'node:worker_threads';

/** A file that has grown beyond this since it was found would hold up the others. */
const MAX_BYTES = 1024 * 1024;

export type EntryStatus = Pick<Stats, 'mode' | 'size' | 'mtimeMs'>;

const jobs = { copySmallFile, readStatuses };
export type DiskJobs = typeof jobs;

parentPort?.on('message', (calls: [keyof DiskJobs, ...never[]][]) => {
  parentPort?.postMessage(calls.map(([job, ...args]) => Reflect.apply(jobs[job], undefined, args)));
});

/** The status of each entry itself, or nothing where it cannot be read. */
function readStatuses(paths: string[]): (EntryStatus | undefined)[] {
  return paths.map((path) => {
    try {
      const { mode, size, mtimeMs } = lstatSync(path);
      return { mode, size, mtimeMs };
    } catch {
      return undefined;
    }
  });
}

/**
 * Copies a small file, by way of a draft, to a name that is free, and answers its size. For anything else, and after
 * any failure, it changes nothing and answers nothing: the ordinary road knows what to do and to say.
 */
function copySmallFile(sourcePath: string, draftPath: string, targetPath: string): number | undefined {
  using cleanUp = new DisposableStack();
  let isCreated = false;
  try {
    const source = cleanUp.adopt(
      openSync(sourcePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)),
      closeSync,
    );
    const status = fstatSync(source);
    if (!status.isFile() || status.size > MAX_BYTES) return undefined;
    const content = readFileSync(source);
    const target = openSync(draftPath, 'wx', status.mode & 0o777);
    isCreated = true;
    try {
      writeFileSync(target, content);
    } finally {
      // A network file system may tell only here that the disk is full.
      closeSync(target);
    }
    if (existsSync(targetPath)) throw new Error('Somebody else has taken the name.');
    renameSync(draftPath, targetPath);
    return content.length;
  } catch {
    if (isCreated) unlinkSync(draftPath);
    return undefined;
  }
}
