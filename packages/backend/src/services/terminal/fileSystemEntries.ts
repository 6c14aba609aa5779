import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { sortInSlices } from '../../util/async/sortInSlices.ts';
import type { FileStat } from './TerminalBackend.ts';

const NAME_ORDER = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Sorts a listing: directories first, then by name as a person would count and spell. */
export function sortFileSystemEntries(entries: readonly FileSystemEntry[]): Promise<FileSystemEntry[]> {
  return sortInSlices(
    entries,
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || NAME_ORDER.compare(a.name, b.name),
  );
}

/** The permission bits as an entry shows them, such as "0755". */
export function formatFileMode(mode: number): string {
  return `0${(mode & 0o777).toString(8)}`;
}

/** A modification time as an entry shows it; nothing for a time that no calendar holds. */
export function formatModificationTime(epochMs: number): string | undefined {
  const date = new Date(epochMs);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

const KIND_BITS = 0o170000;
/** Files, directories and links, and the zero of a server that does not say. */
const ORDINARY_KINDS = [0o100000, 0o040000, 0o120000, 0];

/** The member by which an entry or a status says that it is a pipe, a socket or a device. */
export function markSpecial(mode = 0): { isSpecial?: true } {
  return ORDINARY_KINDS.includes(mode & KIND_BITS) ? {} : { isSpecial: true };
}

/** Opening a pipe that nobody reads waits for ever, and over SSH all other requests of the connection with it. */
export function refuseSpecialTarget(path: string, { isSpecial }: { isSpecial?: true }): void {
  if (isSpecial) throw new Error(`${path} is a pipe or a device, not a file that can be written.`);
}

/**
 * Whether a line of `ls -l` shows more than a copy beside the file could be given: another name of the same file, an access
 * list, or rights to act as its owner.
 */
export function hasMoreThanRights(listing: string): boolean {
  return /^-[rwxsStT-]{9}/m.test(listing) && !/^-[rwx-]{9}\.? +1 /m.test(listing);
}

/**
 * Whether a program is likely to hold the file open and write on into it, which a new file in its place would never get: a
 * log, and what is emptied, as by `> app.log`.
 */
export function isWrittenOn(path: string, content: string | Uint8Array): boolean {
  return content.length === 0 || /\.log$|^\/var\/log\//i.test(path);
}

export function toFileStat(status: { isDirectory(): boolean; size: number; mode?: number }): FileStat {
  const rights = status.mode === undefined ? {} : { mode: status.mode & 0o777 };
  return status.isDirectory()
    ? { exists: true, isDirectory: true, ...rights }
    : { exists: true, isDirectory: false, size: status.size, ...rights, ...markSpecial(status.mode) };
}
