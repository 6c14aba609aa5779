import type { FileSystemEntry } from '@tovrel/shared/terminals.ts';
import { sortInSlices } from '../../util/sortInSlices.ts';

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
