import { posix, win32 } from 'node:path';
import type { DirectoryListing } from '@tovrel/shared/terminals/files.ts';
import { isPathMissingError } from '@tovrel/shared/terminals/isPathMissingError.ts';
import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { refuseWindowsName } from '../../util/disk/refuseWindowsName.ts';
import {
  isTerminalFileSystemBackend,
  type TerminalBackend,
  type TerminalFileSystemBackend,
} from './TerminalBackend.ts';
import type { TerminalEvents } from './TerminalEvents.ts';
import type { TabList } from './tabs/TabList.ts';
import type { TerminalTab } from './tabs/TerminalTab.ts';
import { WholeFileError } from './WholeFileError.ts';

type FileBackend = TerminalBackend & TerminalFileSystemBackend;

/** Reaches the files of a tab's machine by paths as a user of that tab writes them. */
export class TerminalFiles {
  readonly #list: TabList;
  readonly #events: TerminalEvents;

  constructor(list: TabList, events: TerminalEvents) {
    this.#list = list;
    this.#events = events;
  }

  /** Whoever looks at a tab's files uses it, though nothing is typed or printed there. */
  #use(terminalId: string): TerminalTab {
    const tab = this.#list.getOrThrow(terminalId);
    this.#events.data.notify(terminalId);
    return tab;
  }

  /** Runs one file operation with the path resolved. */
  async on<T>(
    terminalId: string,
    path: string,
    operation: (backend: FileBackend, ptyId: string, path: string) => Promise<T>,
  ): Promise<T> {
    const tab = this.#use(terminalId);
    const resolved = await this.resolve(tab, path);
    return namingLostTab(tab, async () => {
      await refuseLookalikes(tab, resolved);
      return operation(fileBackend(tab), tab.record.ptyId, resolved);
    });
  }

  /** The same for an operation that may create the entry. */
  async onNew<T>(
    terminalId: string,
    path: string,
    operation: (backend: FileBackend, ptyId: string, path: string) => Promise<T>,
  ): Promise<T> {
    this.#refuseNewName(terminalId, path);
    return this.on(terminalId, path, operation);
  }

  #refuseNewName(terminalId: string, path: string): void {
    const { remoteOs } = this.#list.getOrThrow(terminalId).record;
    if (remoteOs === 'windows') refuseWindowsName(win32.basename(path));
  }

  async rename(terminalId: string, sourcePath: string, targetPath: string): Promise<void> {
    this.#refuseNewName(terminalId, targetPath);
    const tab = this.#use(terminalId);
    const source = await this.resolve(tab, sourcePath);
    const target = await this.resolve(tab, targetPath);
    return namingLostTab(tab, async () => {
      for (const path of [source, target]) await refuseLookalikes(tab, path);
      return fileBackend(tab).renamePath(tab.record.ptyId, source, target);
    });
  }

  /**
   * Deletes an entry by its name. A path that ends in a dot or two names none: resolved, it would empty the directory that
   * somebody stands in, or the one above.
   */
  async deletePath(terminalId: string, path: string, options?: { recursive?: boolean }): Promise<void> {
    const rules = this.#list.getOrThrow(terminalId).record.remoteOs === 'windows' ? win32 : posix;
    const refuseNameless = (named: string) => {
      if (!['', '.', '..'].includes(rules.basename(named))) return;
      throw new Error(`"${path}" is not deleted: give the name of the file or directory itself.`);
    };
    refuseNameless(path);
    return this.on(terminalId, path, (backend, ptyId, target) => {
      // The home directory of some accounts is the root.
      refuseNameless(target);
      return backend.deletePath(ptyId, target, options);
    });
  }

  async listDirectory(terminalId: string, path?: string): Promise<DirectoryListing> {
    const tab = this.#use(terminalId);
    const backend = fileBackend(tab);
    const list = async (directory: string): Promise<DirectoryListing> => ({
      path: directory,
      entries: await namingLostTab(tab, async () => {
        await refuseLookalikes(tab, directory);
        return backend.listDirectory(tab.record.ptyId, directory);
      }),
    });

    const explicit = typeof path === 'string' ? path.trim() : '';
    if (explicit) return list(await this.resolve(tab, explicit));

    await this.refresh(tab);
    const known = cwd(tab) || (await home(tab));
    // Who knows neither is asked for the directory in which its file operations start, or says that it has no files.
    const current = known ? await this.resolve(tab, known) : '.';
    try {
      return await list(current);
    } catch (error) {
      // The tab may stand in a directory that has been deleted; any other failure is the user's to know.
      if (!isPathMissingError(error)) throw error;
      for (const fallback of await this.fallbackPaths(tab, tab.record.remoteOs)) {
        if (fallback === current) continue;
        try {
          return await list(fallback);
        } catch (fallbackError) {
          if (!isPathMissingError(fallbackError)) throw fallbackError;
        }
      }
      throw error;
    }
  }

  /** Where to look when the tab's own directory is gone, nearest first. */
  async fallbackPaths(tab: TerminalTab, remoteOs: RemoteOs | undefined): Promise<string[]> {
    const homeDir = await home(tab);
    const roots = remoteOs === 'windows' ? [homeDir && win32.parse(homeDir).root, 'C:\\'] : ['/'];
    const resolved = new Set<string>();
    for (const candidate of [homeDir, ...roots]) {
      if (candidate) resolved.add(await this.resolve(tab, candidate));
    }
    return [...resolved];
  }

  /** An absolute path stays as it is; the rest is resolved by the rules of the tab's machine, not of this one. */
  async resolve(tab: TerminalTab, path: string): Promise<string> {
    const rules = tab.record.remoteOs === 'windows' ? win32 : posix;
    if (rules.isAbsolute(path)) return path;
    await this.refresh(tab);

    let resolved = path;
    if (path === '~' || path.startsWith('~/') || path.startsWith('~\\')) {
      const homeDir = await home(tab);
      if (homeDir) resolved = path === '~' ? homeDir : rules.join(homeDir, path.slice(2));
    }
    if (rules.isAbsolute(resolved)) return resolved;
    const { backend, record } = tab;
    // Where it stood at its start may be a directory that its user has left since.
    if (record.remoteOs !== 'windows' && backend.hasShellIntegration?.(record.ptyId) === false) {
      throw new Error(
        `The shell of "${record.title}" does not tell in which directory it is, so "${path}" may be any file. Use its absolute path.`,
      );
    }
    const directory = cwd(tab);
    return directory ? rules.resolve(directory, resolved) : resolved;
  }

  async refresh(tab: TerminalTab): Promise<void> {
    if (!tab.backend.refreshSessionState) return;
    // The last known directories serve as well when the machine does not answer.
    await tab.backend.refreshSessionState(tab.record.ptyId).catch(() => {});
    this.#list.refreshMetadata(tab);
  }
}

function fileBackend({ backend, record }: TerminalTab): FileBackend {
  if (isTerminalFileSystemBackend(backend)) return backend;
  throw new Error(`Connection type ${record.type} does not support filesystem operations.`);
}

/**
 * Of a name that is not UTF-8 each lost letter shows as U+FFFD. A path with that sign leads past the entry to a neighbour in
 * whose name it really stands.
 */
async function refuseLookalikes(tab: TerminalTab, path: string): Promise<void> {
  const { ptyId, remoteOs } = tab.record;
  const rules = remoteOs === 'windows' ? win32 : posix;
  for (let entry = path; entry.includes('\ufffd'); entry = rules.dirname(entry)) {
    const name = rules.basename(entry);
    if (!name.includes('\ufffd')) continue;
    // The operation itself has the better words for a directory that cannot be listed.
    const listing = fileBackend(tab).listDirectory(ptyId, rules.dirname(entry));
    const entries = await listing.catch(() => []);
    if (entries.filter((each) => each.name === name).length < 2) continue;
    throw new Error(
      `Several entries look like "${name}", because their names are not UTF-8. Only a shell can tell them apart.`,
    );
  }
}

/**
 * Without its connection a backend knows the tab by an id that means nothing to its user. What a lost write says of its file
 * stays.
 */
async function namingLostTab<T>({ record }: TerminalTab, operation: () => Promise<T>): Promise<T> {
  try {
    return await operation();
  } catch (error) {
    const isLost = record.type === 'ssh' && record.runtimeState === 'exited';
    if (!isLost || error instanceof WholeFileError) throw error;
    throw new Error(`${record.title} is disconnected`, { cause: error });
  }
}

function cwd(tab: TerminalTab): string | undefined {
  return tab.backend.getCwd(tab.record.ptyId);
}

function home(tab: TerminalTab): Promise<string | undefined> {
  return tab.backend.getHomeDir(tab.record.ptyId);
}
