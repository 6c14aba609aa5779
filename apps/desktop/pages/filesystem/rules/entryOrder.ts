import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { sortInSlices } from './sortInSlices.ts';

/** In the order of the sort menu. */
export const FILESYSTEM_SORT_MODE_VALUES = [
  'name-asc',
  'name-desc',
  'modified-desc',
  'modified-asc',
  'size-desc',
  'size-asc',
  'type-asc',
  'type-desc',
] as const;

export type FileSystemSortMode = (typeof FILESYSTEM_SORT_MODE_VALUES)[number];

export const DEFAULT_FILESYSTEM_SORT_MODE: FileSystemSortMode = 'modified-desc';

type Direction = 'asc' | 'desc';

export function isFileSystemSortMode(value: unknown): value is FileSystemSortMode {
  return FILESYSTEM_SORT_MODE_VALUES.some((mode) => mode === value);
}

/** Natural order: digits count by their value, case and accents not at all. */
export const compareText = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare;

/** A missing value comes last in both directions. */
export function compareOptionalNumber(
  left: number | null,
  right: number | null,
  direction: Direction,
): number {
  if (left === right) return 0;
  if (left === null) return 1;
  if (right === null) return -1;
  return direction === 'asc' ? left - right : right - left;
}

export function compareByName(left: FileSystemEntry, right: FileSystemEntry, direction: Direction): number {
  return signOf(direction) * compareText(left.name, right.name) || compareText(left.path, right.path);
}

/** A file's extension in lower case; empty for a directory, and for names such as ".bashrc" and "notes.". */
export function getTypeKey({ name, isDirectory }: FileSystemEntry): string {
  const lowered = name.trim().toLowerCase();
  const dot = lowered.lastIndexOf('.');
  return isDirectory || dot <= 0 ? '' : lowered.slice(dot + 1);
}

export function getModifiedTimestamp({ modifiedAt }: FileSystemEntry): number | null {
  const time = Date.parse(modifiedAt ?? '');
  return Number.isFinite(time) ? time : null;
}

/** A sorted copy. Directories and files are mixed, and ties stand in ascending order of their names. */
export function sortFileSystemEntries(
  entries: readonly FileSystemEntry[],
  wanted: string = DEFAULT_FILESYSTEM_SORT_MODE,
): Promise<FileSystemEntry[]> {
  const mode = isFileSystemSortMode(wanted) ? wanted : DEFAULT_FILESYSTEM_SORT_MODE;
  const direction = mode.endsWith('-asc') ? 'asc' : 'desc';
  const byNumber = (left: number | null, right: number | null) =>
    compareOptionalNumber(left, right, direction);
  if (mode.startsWith('modified-')) return sortByKey(entries, getModifiedTimestamp, byNumber);
  if (mode.startsWith('size-'))
    return sortByKey(entries, ({ size }) => (Number.isFinite(size) ? size : 0), byNumber);
  if (mode.startsWith('type-'))
    return sortByKey(entries, getTypeKey, (left, right) => signOf(direction) * compareText(left, right));
  return sortInSlices(entries, (left, right) => compareByName(left, right, direction));
}

async function sortByKey<Key>(
  entries: readonly FileSystemEntry[],
  keyOf: (entry: FileSystemEntry) => Key,
  compareKeys: (left: Key, right: Key) => number,
): Promise<FileSystemEntry[]> {
  // Keys are worked out as they are first needed, so that this work is cut into slices too.
  const keys = new Array<Key>(entries.length);
  const keyAt = (index: number) => (keys[index] ??= keyOf(entries[index]));
  const order = await sortInSlices(
    entries.map((_, index) => index),
    (left, right) =>
      compareKeys(keyAt(left), keyAt(right)) || compareByName(entries[left], entries[right], 'asc'),
  );
  return order.map((index) => entries[index]);
}

function signOf(direction: Direction): number {
  return direction === 'asc' ? 1 : -1;
}

/** A dot first, but neither "." nor "..". */
const HIDDEN_NAME = /^\s*\.(?!\.?\s*$)/;

export function isHiddenFileSystemEntry({ name }: FileSystemEntry): boolean {
  return HIDDEN_NAME.test(name);
}

export function filterFileSystemEntriesByHidden(
  entries: readonly FileSystemEntry[],
  showHiddenFiles: boolean,
): FileSystemEntry[] {
  return entries.filter((entry) => showHiddenFiles || !isHiddenFileSystemEntry(entry));
}
