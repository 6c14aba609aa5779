import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { basenamePathForOs, normalizePathForCompare, parentPathForOs } from '../../osPaths.ts';
import type { TransferSide } from '../transferSides.ts';

/**
 * Lists a directory, each entry once, whatever a server says while the directory changes. The terminal service drops
 * blanks around a path, but they may belong to a name.
 */
export async function listEntries(
  terminals: TerminalService,
  terminalId: string,
  directory: string,
): Promise<FileSystemEntry[]> {
  const path = /\s$/.test(directory) ? `${directory}/` : directory;
  const { entries } = await terminals.listDirectory(terminalId, path);
  const names = new Set(entries.map(({ name }) => name));
  return names.size === entries.length ? entries : entries.filter(({ name }) => names.delete(name));
}

/** Answers a function that finds the entry of a path itself, not what a link leads to; it lists a directory once. */
export function createEntryFinder(
  terminals: TerminalService,
  { terminalId, os }: TransferSide,
): (path: string) => Promise<FileSystemEntry> {
  const keyOf = (name: string) => normalizePathForCompare(name, os);
  const listings = new Map<string, Promise<Map<string, FileSystemEntry>>>();
  const list = async (directory: string) => {
    const entries = await listEntries(terminals, terminalId, directory);
    return new Map(entries.map((entry) => [keyOf(entry.name), entry]));
  };
  return async (path) => {
    const parent = parentPathForOs(path, os);
    const listing = listings.get(parent) ?? list(parent);
    listings.set(parent, listing);
    const entry = (await listing).get(keyOf(basenamePathForOs(path, os)));
    if (!entry) throw new Error(`Source path not found: ${path}`);
    return entry;
  };
}
