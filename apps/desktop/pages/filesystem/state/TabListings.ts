import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { makeAutoObservable, observable } from 'mobx';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import {
  DEFAULT_FILESYSTEM_SORT_MODE,
  type FileSystemSortMode,
  filterFileSystemEntriesByHidden,
  sortFileSystemEntries,
} from '../rules/entryOrder.ts';
import { toErrorMessage } from '../rules/failures.ts';
import { normalizePathForCompare, protectTrailingBlanks } from '../rules/paths.ts';
import { NO_SELECTION, trimSelection } from '../rules/selection.ts';
import { pauseAfterPassOver } from '../rules/sortInSlices.ts';
import {
  createInitialTabState,
  type FileSystemPanelTabState,
  type OrderedListing,
  visibleEntriesOf,
} from './FileSystemPanelTabState.ts';

/** What the user reads or types beside the rows. */
type PanelTexts = Pick<FileSystemPanelTabState, 'pathInput' | 'errorMessage' | 'statusMessage'>;

/** Transfers that end close together cause one listing. */
const RELOAD_DELAY_MS = 260;

const FRESH_TAB = createInitialTabState();

/** The directory that each tab of one panel shows, and what its status line says. */
export class TabListings {
  sortMode = DEFAULT_FILESYSTEM_SORT_MODE;
  readonly #states = observable.map<string, FileSystemPanelTabState>({}, { deep: false });
  readonly #newestRequests = new Map<string, symbol>();
  readonly #reloadTimers = new Map<string, ReturnType<typeof setTimeout>>();

  constructor() {
    makeAutoObservable(this, { stateOf: false }, STORE_OPTIONS);
  }

  stateOf(tabId: string): FileSystemPanelTabState {
    return this.#states.get(tabId) ?? FRESH_TAB;
  }

  updateTabState(tabId: string, changes: Partial<FileSystemPanelTabState>): void {
    this.#states.set(tabId, { ...this.stateOf(tabId), ...changes });
  }

  showStatus(tabId: string, statusMessage: string | null): void {
    this.updateTabState(tabId, { statusMessage, errorMessage: null });
  }

  showFailure(tabId: string, failure: unknown): void {
    this.updateTabState(tabId, { statusMessage: null, errorMessage: toErrorMessage(failure) });
  }

  /**
   * Lists a directory, or without a path the tab's default one, and renews all texts but the `kept` ones. Only a tab's
   * newest request counts; it never rejects.
   */
  async loadDirectory(tabId: string, dirPath?: string, kept: Partial<PanelTexts> = {}): Promise<void> {
    const request = Symbol(dirPath);
    this.#newestRequests.set(tabId, request);
    const isNewest = () => this.#newestRequests.get(tabId) === request;
    this.updateTabState(tabId, {
      hasBootstrapped: true,
      loading: true,
      errorMessage: null,
      statusMessage: null,
      ...kept,
    });
    try {
      const { path, entries } = await korvash.filesystem.list(
        tabId,
        dirPath ? protectTrailingBlanks(dirPath) : undefined,
      );
      if (!isNewest()) return;
      const ordered = await this.#sort(entries);
      if (!isNewest()) return;
      const state = { ...this.stateOf(tabId), ...ordered };
      const selection =
        path === state.currentPath ? trimSelection(state, visibleEntriesOf(state)) : NO_SELECTION;
      // A failure that came in meanwhile, such as a transfer's, stays in the status line.
      this.updateTabState(tabId, {
        currentPath: path,
        pathInput: kept.pathInput ?? path,
        entries,
        ...ordered,
        loading: false,
        ...selection,
      });
    } catch (failure) {
      // Where a transfer broke off with its connection, its failure says more than that of the listing.
      const errorMessage = kept.errorMessage ?? toErrorMessage(failure);
      if (isNewest()) this.updateTabState(tabId, { loading: false, errorMessage });
    }
  }

  /** Lists a directory again in a moment, but only for a tab that still shows it. A half-typed path stays. */
  scheduleDirectoryReload(tabId: string, reloadPath: string, keepsMessages = false): void {
    if (!this.#shows(tabId, reloadPath)) return;
    const reload = () => {
      const { loading, currentPath, pathInput, errorMessage, statusMessage } = this.stateOf(tabId);
      const kept = {
        ...(currentPath && { pathInput }),
        ...(keepsMessages && { errorMessage, statusMessage }),
      };
      // The listing under way may be the user's way out of this directory, and must not be overtaken.
      if (loading) this.scheduleDirectoryReload(tabId, reloadPath, keepsMessages);
      else if (this.#shows(tabId, reloadPath)) void this.loadDirectory(tabId, currentPath, kept);
    };
    clearTimeout(this.#reloadTimers.get(tabId));
    this.#reloadTimers.set(tabId, setTimeout(reload, RELOAD_DELAY_MS));
  }

  /** What is selected and half typed there. */
  forgetUserWork(tabId: string): void {
    if (this.#states.has(tabId))
      this.updateTabState(tabId, { ...NO_SELECTION, pathInput: this.stateOf(tabId).currentPath });
  }

  /** The tab has got or lost its connection: it is listed anew, and what a request said before that counts for nothing. */
  expire(tabId: string): void {
    if (!this.#states.has(tabId)) return;
    this.#newestRequests.delete(tabId);
    this.updateTabState(tabId, { hasBootstrapped: false, loading: false, errorMessage: null });
  }

  /** Listings can be long, and a window outlives thousands of tabs. */
  forgetOthers(openTabIds: ReadonlySet<string>): void {
    for (const tabId of [...this.#states.keys()]) {
      if (openTabIds.has(tabId)) continue;
      this.#states.delete(tabId);
      this.#newestRequests.delete(tabId);
      clearTimeout(this.#reloadTimers.get(tabId));
      this.#reloadTimers.delete(tabId);
    }
  }

  cancelReloads(): void {
    for (const timer of this.#reloadTimers.values()) clearTimeout(timer);
  }

  async setSortMode(mode: FileSystemSortMode): Promise<void> {
    this.sortMode = mode;
    const resort = async ([tabId, { entries }]: [string, FileSystemPanelTabState]) => {
      const ordered = await this.#sort(entries);
      if (this.stateOf(tabId).entries === entries) this.updateTabState(tabId, ordered);
    };
    await Promise.all([...this.#states].map(resort));
  }

  /** In the order that is chosen when the work ends. */
  async #sort(entries: readonly FileSystemEntry[]): Promise<OrderedListing> {
    const mode = this.sortMode;
    const sortedEntries = await sortFileSystemEntries(entries, mode);
    await pauseAfterPassOver(entries);
    const unhiddenEntries = filterFileSystemEntriesByHidden(sortedEntries, false);
    await pauseAfterPassOver(entries);
    return mode === this.sortMode ? { sortedEntries, unhiddenEntries } : this.#sort(entries);
  }

  #shows(tabId: string, path: string): boolean {
    const { currentPath, hasBootstrapped } = this.stateOf(tabId);
    return hasBootstrapped && normalizePathForCompare(currentPath || '.') === normalizePathForCompare(path);
  }
}
