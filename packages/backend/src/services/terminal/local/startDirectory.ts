import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';

/** A directory of a file server that has gone answers never. */
const ANSWER_LIMIT_MS = 2000;

/** Each look that waits holds one of the few threads for files, so there is never more than one at a place. */
const looks = new Map<string, Promise<boolean>>();

/** Where a new shell begins: in the first of these places that it can enter. */
export async function startDirectory(wanted: string | undefined): Promise<string> {
  // The user that a server runs as often has a home directory in name only.
  for (const path of [wanted, homedir()]) if (path && (await isOpenDirectory(path))) return path;
  return '/';
}

function isOpenDirectory(path: string): Promise<boolean> {
  const look = looks.getOrInsertComputed(path, () => lookAt(path).finally(() => looks.delete(path)));
  return withTimeLimit(look, ANSWER_LIMIT_MS, `${path} does not answer.`).catch(() => false);
}

async function lookAt(path: string): Promise<boolean> {
  await access(path, constants.X_OK);
  return (await stat(path)).isDirectory();
}
