import type { FileEntry, SFTPWrapper, Stats } from 'ssh2';
import { untilAnswered } from './AnswerWatch.ts';
import { parentPath } from './remotePaths.ts';

/** Open flags of SFTP version 3, combined as this backend uses them. */
export const SFTP_OPEN = {
  read: 0x01,
  /** Keeps the content and creates nothing. */
  readWrite: 0x01 | 0x02,
  /** Creates the file or keeps its content. */
  write: 0x02 | 0x08,
  /** Creates the file or drops its content. */
  truncate: 0x02 | 0x08 | 0x10,
  /** Fails when anything exists at the path. */
  createNew: 0x02 | 0x08 | 0x20,
} as const;

const STATUS_EOF = 1;
const STATUS_NO_SUCH_FILE = 2;
const STATUS_FAILURE = 4;
const STATUS_BAD_MESSAGE = 5;
const STATUS_UNSUPPORTED = 8;
/** What servers answer for file systems that have nothing to sync, or cannot. */
const WITHOUT_SYNC: readonly unknown[] = [STATUS_BAD_MESSAGE, STATUS_UNSUPPORTED];

/** As `statvfs` marks a disk that is mounted for reading only. */
const READ_ONLY_FLAG = 1;
/** File systems keep their last blocks for themselves. */
const FULL_DISK_BYTES = 1024 * 1024;

/** How many parts of one directory are asked for at once; each costs a round trip, and most directories are one. */
const LISTING_REQUESTS_AT_ONCE = 8;

type Done<T> = (error: Error | null | undefined, result: T) => void;

/**
 * Servers say what went wrong, but not with which path. A lost connection fails all requests with one error. `place` is
 * where a server may hang, also when its failure says enough without the path.
 */
function request<T>(
  sftp: SFTPWrapper,
  start: (done: Done<T>) => void,
  path?: string,
  place = path,
): Promise<T> {
  const send = () =>
    new Promise<T>((resolve, reject) => {
      start((error, result) => {
        if (!error) return resolve(result);
        reject(path === undefined ? error : Object.assign(new Error(`${error.message}: ${path}`), error));
      });
    });
  return untilAnswered(sftp, send, place);
}

async function requestValue<T>(
  sftp: SFTPWrapper,
  start: (done: Done<T>) => void,
  failure: string,
  path?: string,
  place = path,
): Promise<NonNullable<T>> {
  const result = await request(sftp, start, path, place);
  if (!result) throw new Error(failure);
  return result;
}

/** A request beyond those that every server knows. */
function requestExtension<T>(sftp: SFTPWrapper, start: (done: Done<T>) => void): Promise<T> {
  return request<T>(sftp, (done) => {
    try {
      start(done);
    } catch (error) {
      // The library knows by itself what the server has not announced.
      done(Object.assign(error as Error, { code: STATUS_UNSUPPORTED }), undefined as T);
    }
  });
}

export function sftpOpen(
  sftp: SFTPWrapper,
  path: string,
  flags: number,
  attributes: { mode?: number } = {},
): Promise<Buffer> {
  const opening = requestValue<Buffer>(
    sftp,
    (done) => sftp.open(path, flags, attributes, done),
    `Failed to open path: ${path}`,
    path,
  );
  return flags === SFTP_OPEN.read ? opening : opening.catch((error) => explainDisk(sftp, path, error));
}

export function sftpClose(sftp: SFTPWrapper, handle: Buffer): Promise<void> {
  return request<void>(sftp, (done) => sftp.close(handle, (error) => done(error)));
}

/** Answers the bytes read: fewer at the end of the file, none past it. */
export function sftpReadDirect(
  sftp: SFTPWrapper,
  handle: Buffer,
  buffer: Buffer,
  offset: number,
  length: number,
  position: number,
): Promise<number> {
  return request(sftp, (done) => sftp.read(handle, buffer, offset, length, position, done));
}

export function sftpWrite(
  sftp: SFTPWrapper,
  handle: Buffer,
  buffer: Buffer,
  offset: number,
  length: number,
  position: number,
): Promise<void> {
  const writing = request<void>(sftp, (done) =>
    sftp.write(handle, buffer, offset, length, position, (error) => done(error)),
  );
  return writing.catch((error) => {
    // All that servers say of a full disk.
    if (error.code === STATUS_FAILURE) error.message = 'The server could not write; its disk may be full';
    throw error;
  });
}

export function sftpStat(sftp: SFTPWrapper, path: string): Promise<Stats> {
  return requestValue(sftp, (done) => sftp.stat(path, done), `Failed to stat path: ${path}`, path);
}

export function sftpLstat(sftp: SFTPWrapper, path: string): Promise<Stats> {
  return requestValue(sftp, (done) => sftp.lstat(path, done), `Failed to lstat path: ${path}`, path);
}

export function sftpOpendir(sftp: SFTPWrapper, path: string): Promise<Buffer> {
  return requestValue(
    sftp,
    (done) => sftp.opendir(path, done),
    `Failed to read directory: ${path}`,
    undefined,
    path,
  );
}

/** Every item of a directory, "." and ".." included, and each once, though servers may read one twice. */
export async function sftpReaddir(sftp: SFTPWrapper, path: string): Promise<FileEntry[]> {
  const directory = await sftpOpendir(sftp, path);
  const items = new Map<string, FileEntry>();
  try {
    for (let isComplete = false; !isComplete; ) {
      const parts = await Promise.all(
        Array.from({ length: LISTING_REQUESTS_AT_ONCE }, () => readPart(sftp, directory, path)),
      );
      for (const item of parts.flatMap((part) => part ?? [])) {
        // Names that are not UTF-8 may look alike.
        const isGarbled = item.filename.includes('\ufffd');
        items.set(isGarbled ? `${item.filename}/${items.size}` : item.filename, item);
      }
      isComplete = parts.includes(undefined);
    }
  } finally {
    closeQuietly(sftp, directory);
  }
  return [...items.values()];
}

/** Nothing once the whole directory has been read. */
async function readPart(
  sftp: SFTPWrapper,
  directory: Buffer,
  path: string,
): Promise<FileEntry[] | undefined> {
  try {
    // Servers look at each entry, and may hang over one where the directory itself can still be reached.
    return await request(sftp, (done) => sftp.readdir(directory, done), undefined, `${path}/.`);
  } catch (error) {
    if ((error as { code?: unknown }).code === STATUS_EOF) return undefined;
    throw error;
  }
}

export function sftpRealpath(sftp: SFTPWrapper, path: string): Promise<string> {
  return requestValue(
    sftp,
    (done) => sftp.realpath(path, done),
    `Failed to resolve remote path: ${path}`,
    undefined,
    path,
  );
}

export function sftpMkdir(sftp: SFTPWrapper, path: string, mode?: number): Promise<void> {
  const making = request<void>(
    sftp,
    (done) => sftp.mkdir(path, mode === undefined ? {} : { mode }, (error) => done(error)),
    path,
  );
  return making.catch((error) => explainTakenPath(sftp, path, error));
}

export function sftpRmdir(sftp: SFTPWrapper, path: string): Promise<void> {
  const removing = request<void>(sftp, (done) => sftp.rmdir(path, (error) => done(error)), path);
  return removing.catch((error) => explainDisk(sftp, path, error));
}

export function sftpUnlink(sftp: SFTPWrapper, path: string): Promise<void> {
  const removing = request<void>(sftp, (done) => sftp.unlink(path, (error) => done(error)), path);
  return removing.catch((error) => explainDisk(sftp, path, error));
}

export function sftpRename(sftp: SFTPWrapper, source: string, target: string): Promise<void> {
  const renaming = request<void>(
    sftp,
    (done) => sftp.rename(source, target, (error) => done(error)),
    `${source} -> ${target}`,
  );
  return renaming.catch((error) => explainTakenPath(sftp, target, error));
}

/** "Failure" is all that servers say where something exists already. */
async function explainTakenPath(
  sftp: SFTPWrapper,
  path: string,
  error: Error & { code?: unknown },
): Promise<never> {
  const existing = error.code === STATUS_FAILURE && (await sftpLstat(sftp, path).catch(() => undefined));
  if (!existing) return explainDisk(sftp, path, error);
  error.message = `Path already exists: ${path}`;
  throw error;
}

/** So they do of a disk that takes no changes. */
async function explainDisk(
  sftp: SFTPWrapper,
  path: string,
  error: Error & { code?: unknown },
): Promise<never> {
  if (error.code !== STATUS_FAILURE) throw error;
  // A file that is there may be mounted by itself.
  const disks = await Promise.all([path, parentPath(path)].map((place) => readDisk(sftp, place)));
  if (disks.some((disk) => Number(disk?.f_flag) & READ_ONLY_FLAG))
    error.message = `Read-only file system: ${path}`;
  else if (disks.some((disk) => Number(disk?.f_bavail) * Number(disk?.f_frsize) < FULL_DISK_BYTES))
    error.message = `No space left on device: ${path}`;
  throw error;
}

/** Of `statvfs`. */
type DiskStatus = Record<'f_flag' | 'f_bavail' | 'f_frsize', unknown>;

function readDisk(sftp: SFTPWrapper, path: string): Promise<DiskStatus | undefined> {
  const asking = requestExtension<DiskStatus>(sftp, (done) => sftp.ext_openssh_statvfs(path, done));
  return asking.catch(() => undefined);
}

export function sftpFstat(sftp: SFTPWrapper, handle: Buffer): Promise<Stats> {
  return requestValue(sftp, (done) => sftp.fstat(handle, done), 'Failed to stat an open file.');
}

export function sftpFsetstat(
  sftp: SFTPWrapper,
  handle: Buffer,
  attributes: { mode?: number; uid?: number; gid?: number; size?: number },
): Promise<void> {
  return request<void>(sftp, (done) => sftp.fsetstat(handle, attributes, (error) => done(error)));
}

/** Puts `source` in the place of `target` in one step; only servers with the extension of OpenSSH can. */
export function sftpReplace(sftp: SFTPWrapper, source: string, target: string): Promise<void> {
  return requestExtension<void>(sftp, (done) =>
    sftp.ext_openssh_rename(source, target, (error) => done(error)),
  );
}

/** Waits until what is open has reached the server's disk, where both can tell. */
export async function sftpSync(sftp: SFTPWrapper, handle: Buffer): Promise<void> {
  const syncing = requestExtension<void>(sftp, (done) =>
    sftp.ext_openssh_fsync(handle, (error) => done(error)),
  );
  await syncing.catch((error) => {
    if (!WITHOUT_SYNC.includes(error.code)) throw error;
  });
}

/** The same for what stands at a path, and was closed. Nobody can wait for what may not be read, or has gone again. */
export async function syncPath(sftp: SFTPWrapper, path: string): Promise<void> {
  // The library tells only who asks with an open file.
  const announced: object | undefined = Reflect.get(sftp, '_extensions');
  if (!announced || !('fsync@openssh.com' in announced)) return;
  const handle = await sftpOpen(sftp, path, SFTP_OPEN.read).catch((error) => {
    if (!isAnswer(error)) throw error;
  });
  if (!handle) return;
  const syncing = sftpSync(sftp, handle).catch((error) => {
    // All that servers say of a loss. AIX, for one, syncs nothing that is open for reading only, and has another word for that.
    if (!isAnswer(error) || error.code === STATUS_FAILURE) throw error;
  });
  await Promise.all([syncing, closeQuietly(sftp, handle)]);
}

/** Closes a handle whose work is done or lost, so that a failure has nothing left to tell. */
export async function closeQuietly(sftp: SFTPWrapper, handle: Buffer): Promise<void> {
  await sftpClose(sftp, handle).catch(() => {});
}

/** Whether a request has failed by the server's own answer, and not because the connection was lost. */
export function isAnswer(error: unknown): boolean {
  return typeof (error as { code?: unknown } | undefined)?.code === 'number';
}

export function isNoSuchFile(error: unknown): boolean {
  const code = (error as { code?: unknown } | undefined)?.code;
  return code === STATUS_NO_SUCH_FILE || code === 'ENOENT';
}

export function formatSftpError(error: unknown): string {
  if (error instanceof Error && error.message.trim()) {
    const { code } = error as { code?: unknown };
    return code === undefined ? error.message : `${error.message} (code: ${code})`;
  }
  return typeof error === 'string' && error.trim() ? error : 'Unknown SFTP error';
}
