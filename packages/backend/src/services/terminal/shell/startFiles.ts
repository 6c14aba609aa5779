import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { lstat, readdir, readFile, rm } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('shellIntegration');

const FOLDER_NAME = /^korvash-(bash|fish|zsh)-/;
/** Names the host whose shell reads the other files. Containers may share a directory, but no process numbers. */
const OWNER_FILE = 'owner';

/** All that this process has made. */
const ownFolders: string[] = [];

/** Answers the new directory that holds the files, by their names. */
export function writeStartFiles(
  shell: 'bash' | 'fish' | 'zsh',
  build: (folder: string) => Record<string, string>,
): string {
  if (ownFolders.length === 0) {
    log.inBackground('Removing the start files of ended shells', sweep());
    // The desktop ends with all its tabs open.
    process.once('exit', () => ownFolders.forEach(remove));
  }
  const folder = mkdtempSync(join(tmpdir(), `korvash-${shell}-`));
  ownFolders.push(folder);
  try {
    const files = { [OWNER_FILE]: `${hostname()} ${process.pid}`, ...build(folder) };
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
    return folder;
  } catch (error) {
    remove(folder);
    throw error;
  }
}

function remove(folder: string): void {
  log.attempt('Removing start files', undefined, () => rmSync(folder, { recursive: true, force: true }));
}

/** Removes what a host has left behind that was killed. */
async function sweep(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const folder = join(tmpdir(), name);
    if (FOLDER_NAME.test(name) && (await isAbandoned(folder)))
      await rm(folder, { recursive: true, force: true });
  }
}

/** What cannot be read is somebody else's, or gone by now. */
async function isAbandoned(folder: string): Promise<boolean> {
  try {
    const { uid } = await lstat(folder);
    // Into a folder of their own, others could put links to anywhere.
    if (process.getuid && uid !== process.getuid()) return false;
    const [machine, pid] = (await readFile(join(folder, OWNER_FILE), 'utf8')).split(' ');
    return machine === hostname() && !isRunning(Number(pid));
  } catch {
    return false;
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}
