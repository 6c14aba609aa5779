import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  openSync,
  readFileSync,
  renameSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { parentPort } from 'node:worker_threads';
import type { SmallCopy } from './copySmallFile.ts';

/** A file that has grown beyond this since it was found would hold up the others. */
const MAX_BYTES = 1024 * 1024;

parentPort?.on('message', (copies: SmallCopy[]) => {
  parentPort?.postMessage(copies.map(tryToCopy));
});

function tryToCopy([sourcePath, draftPath, targetPath]: SmallCopy): number | undefined {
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
