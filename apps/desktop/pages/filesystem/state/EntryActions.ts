import { isPathMissingError } from '@tovrel/shared/terminals/isPathMissingError.ts';
import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import {
  MEDIA_PREVIEW_MAX_BYTES,
  resolveFilePreviewSupport,
  TEXT_PREVIEW_MAX_BYTES,
} from '../../stores/editor/filePreviewSupport.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import type { TerminalTab } from '../../stores/terminals/TerminalTab.ts';
import { toErrorMessage } from '../rules/failures.ts';
import { joinPath, normalizeFileNameForConflict, protectTrailingBlanks } from '../rules/paths.ts';
import { NO_SELECTION, selectOnly } from '../rules/selection.ts';
import type { FileBrowser } from './FileBrowser.ts';
import type { TabListings } from './TabListings.ts';

const MEGABYTE = 1024 * 1024;

interface Rename {
  type: 'renamePath';
  source: FileSystemEntry;
  /** Where the entry lies, which the user may leave while the bar is open. */
  directory: string;
}

export type InlinePathAction = { value: string } & ({ type: 'createDirectory' | 'createFile' } | Rename);

/** The question before a deletion. Its entries are fixed when it is asked, whatever is selected later. */
interface Deletion {
  roots: readonly FileSystemEntry[];
  place: string;
  running: boolean;
  failure?: string;
}

/** Opening, creating, renaming and deleting. Each works on the tab in which it began, also after a switch. */
export class EntryActions {
  inlinePathAction: InlinePathAction | null = null;
  deletion: Deletion | null = null;
  readonly #store: AppStore;
  readonly #listings: TabListings;
  readonly #browser: FileBrowser;

  constructor(store: AppStore, listings: TabListings, browser: FileBrowser) {
    this.#store = store;
    this.#listings = listings;
    this.#browser = browser;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** Enters a directory, also through a link, or shows a file in the editor. */
  async open(entry: FileSystemEntry): Promise<void> {
    if (entry.isDirectory) return this.#browser.navigateDirectory(entry.path);
    const { tab, currentPath } = this.#browser;
    const tabId = tab.id;
    if (entry.isSymbolicLink && (await leadsToDirectory(tabId, entry.path))) {
      // A slow machine's answer does not call back a user who has gone elsewhere.
      if (this.#listings.stateOf(tabId).currentPath !== currentPath) return;
      return this.#listings.loadDirectory(tabId, entry.path);
    }
    const refusal = this.#previewRefusal(entry);
    this.#listings.showStatus(tabId, refusal);
    if (refusal) return;
    await this.#store
      .openFileEditorFromFileSystem(tabId, entry.path)
      .catch((failure) => this.#listings.showFailure(tabId, failure));
  }

  async copyFullPaths(entries: readonly FileSystemEntry[]): Promise<void> {
    const tabId = this.#browser.tab.id;
    const t = this.#texts;
    if (!navigator.clipboard) return this.#listings.showFailure(tabId, t.copyFullPathFailed);
    try {
      await navigator.clipboard.writeText(entries.map(({ path }) => path).join('\n'));
      this.#listings.showStatus(
        tabId,
        entries.length > 1 ? t.fullPathsCopied(entries.length) : t.fullPathCopied,
      );
    } catch (failure) {
      this.#listings.showFailure(tabId, failure);
    }
  }

  startCreate(type: 'createDirectory' | 'createFile'): void {
    this.inlinePathAction = { type, value: '' };
  }

  startRename(source: FileSystemEntry): void {
    this.inlinePathAction = {
      type: 'renamePath',
      source,
      directory: this.#browser.currentPath,
      value: source.name,
    };
  }

  setInlineValue(value: string): void {
    this.inlinePathAction &&= { ...this.inlinePathAction, value };
  }

  closeInlineAction(): void {
    this.inlinePathAction = null;
  }

  /** A name that cannot be used leaves the bar open. */
  async applyInlineAction(): Promise<void> {
    const action = this.inlinePathAction;
    if (!action) return;
    const { tab, currentPath } = this.#browser;
    const t = this.#texts;
    const name = action.value.trim();
    if (action.type === 'renamePath' && [action.value, name].includes(action.source.name))
      return this.closeInlineAction();
    if (!name) return this.#listings.showFailure(tab.id, t.nameRequired);
    if (/[/\\]/.test(name)) return this.#listings.showFailure(tab.id, t.invalidNameCharacters);
    this.closeInlineAction();
    if (action.type === 'renamePath') {
      await this.#runBusyOperation(tab.id, () => this.#rename(tab, action, name), t.pathRenamed);
      return;
    }
    const create = () => korvash.filesystem[action.type](tab.id, joinPath(currentPath, name));
    await this.#runBusyOperation(
      tab.id,
      create,
      action.type === 'createFile' ? t.fileCreated : t.directoryCreated,
    );
  }

  askToDelete(entries: readonly FileSystemEntry[]): void {
    const { place } = this.#browser;
    if (entries.length > 0) this.deletion = { roots: deleteRootEntries(entries), place, running: false };
  }

  closeDeletion(): void {
    this.deletion = null;
  }

  /** After a failure the question stays; what is gone by the next try counts as done. */
  async confirmDeletion(): Promise<void> {
    if (!this.deletion || this.deletion.running) return;
    const tabId = this.#browser.tab.id;
    const { roots } = this.deletion;
    const running = { ...this.deletion, running: true };
    this.deletion = running;
    const { deletingPaths, pathDeleted } = this.#texts;
    const deleting = this.#runBusyOperation(tabId, () => deleteEntries(tabId, roots), pathDeleted);
    this.#listings.showStatus(tabId, deletingPaths);
    const failure = await deleting;
    runInAction(() => {
      if (!failure) this.#listings.updateTabState(tabId, NO_SELECTION);
      if (this.deletion === running) this.deletion = failure ? { ...running, running: false, failure } : null;
    });
  }

  get #texts() {
    return this.#store.i18n.t.filesystem;
  }

  #previewRefusal(entry: FileSystemEntry): string | null {
    const support = resolveFilePreviewSupport(entry);
    if (support.supported) return null;
    if (support.reason !== 'fileTooLarge') return this.#texts.previewUnsupportedType(entry.name);
    const limit = support.kind === 'text' ? TEXT_PREVIEW_MAX_BYTES : MEDIA_PREVIEW_MAX_BYTES;
    return this.#texts.previewTooLarge(entry.name, Math.floor(limit / MEGABYTE));
  }

  /** A rename would replace an entry of the new name unasked, so the directory is read afresh first. */
  async #rename(tab: TerminalTab, { source, directory }: Rename, name: string): Promise<void> {
    const { entries } = await korvash.filesystem.list(tab.id, protectTrailingBlanks(directory));
    // The usual file system of a Mac tells no letter case apart either.
    const isMac = tab.systemInfo?.platform === 'darwin';
    const keyOf = (text: string) => normalizeFileNameForConflict(text, isMac ? 'windows' : tab.remoteOs);
    if (entries.some((other) => other.name !== source.name && keyOf(other.name) === keyOf(name)))
      throw new Error(this.#texts.nameTaken(name));
    const renamedPath = joinPath(directory, name);
    await korvash.filesystem.renamePath(tab.id, source.path, renamedPath);
    // The next key, such as Delete, is meant for it.
    const { selectedPaths } = this.#listings.stateOf(tab.id);
    if (selectedPaths.includes(source.path)) this.#listings.updateTabState(tab.id, selectOnly(renamedPath));
  }

  /** Answers the failure's text, if there was one. */
  async #runBusyOperation(
    tabId: string,
    operation: () => Promise<unknown>,
    successText: string,
  ): Promise<string | null> {
    const listings = this.#listings;
    listings.updateTabState(tabId, { busy: true, statusMessage: null, errorMessage: null });
    try {
      await operation();
    } catch (failure) {
      const errorMessage = toErrorMessage(failure);
      listings.updateTabState(tabId, { busy: false, statusMessage: null, errorMessage });
      return errorMessage;
    }
    await listings.loadDirectory(tabId, listings.stateOf(tabId).currentPath);
    listings.updateTabState(tabId, { busy: false, statusMessage: successText });
    return null;
  }
}

/** A listing does not follow links, a read does. */
async function leadsToDirectory(tabId: string, path: string): Promise<boolean> {
  const read = korvash.filesystem.readFileBase64(tabId, path, { maxBytes: 1 });
  return read.then(
    () => false,
    (failure) => toErrorMessage(failure).startsWith('Path is a directory'),
  );
}

/** Shortest path first, and without what goes with a directory among them anyway. */
function deleteRootEntries(entries: readonly FileSystemEntry[]): FileSystemEntry[] {
  const ordered = entries.toSorted((left, right) => left.path.length - right.path.length);
  const directories = new Set(ordered.filter((entry) => entry.isDirectory).map(({ path }) => path));
  return ordered.filter(({ path, name }) => !directories.has(path.slice(0, -name.length - 1)));
}

/** Takes the entries of one directory. */
async function deleteEntries(tabId: string, entries: readonly FileSystemEntry[]): Promise<void> {
  const missing = new Map<string, unknown>();
  for (const { name, path, isDirectory } of entries) {
    await korvash.filesystem.deletePath(tabId, path, { recursive: isDirectory }).catch((failure) => {
      if (!isPathMissingError(failure, path)) throw failure;
      missing.set(name, failure);
    });
  }
  if (missing.size === 0) return;
  // Machines also call an entry missing whose name, or one below it, is not UTF-8.
  const { path, name } = entries[0];
  const listing = await korvash.filesystem.list(tabId, path.slice(0, -name.length));
  const kept = listing.entries.find((entry) => missing.has(entry.name));
  if (kept) throw missing.get(kept.name);
}
