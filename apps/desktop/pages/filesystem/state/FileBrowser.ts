import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { makeAutoObservable } from 'mobx';
import { cycleSearchIndex, normalizeNeedle, type SearchDirection } from '../../shell/textFind.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { isDisconnected, type TerminalTab } from '../../stores/terminals/TerminalTab.ts';
import { parentPath, typedPath } from '../rules/paths.ts';
import {
  pickByPath,
  type SelectionKeys,
  selectByClick,
  selectOnly,
  trimSelection,
} from '../rules/selection.ts';
import { type FileSystemPanelTabState, visibleEntriesOf } from './FileSystemPanelTabState.ts';
import type { TabListings } from './TabListings.ts';

/** The active tab of a panel as its user sees it: the rows, the selection, the filter, and the way to other directories. */
export class FileBrowser {
  tab: TerminalTab;
  /** Belongs to the panel, and stays when the tab changes. */
  filterText = '';
  /** Told the index of a row that must come into view. */
  readonly reveals = new Listeners<[index: number]>();
  private resultIndex = 0;
  readonly #store: AppStore;
  readonly #listings: TabListings;

  constructor(store: AppStore, listings: TabListings, tab: TerminalTab) {
    this.#store = store;
    this.#listings = listings;
    this.tab = tab;
    makeAutoObservable(this, { reveals: false }, STORE_OPTIONS);
  }

  get state(): FileSystemPanelTabState {
    return this.#listings.stateOf(this.tab.id);
  }

  get currentPath(): string {
    return this.state.currentPath;
  }

  /** The machine and the directory, for questions about what lies there. */
  get place(): string {
    return `${this.tab.title}: ${this.currentPath}`;
  }

  get isBusy(): boolean {
    return this.state.loading || this.state.busy;
  }

  // The next three stand between the tab's record and the long lists, which a new status text must not rebuild.
  private get visibleEntries(): readonly FileSystemEntry[] {
    return visibleEntriesOf(this.state);
  }

  get showHiddenFiles(): boolean {
    return this.state.showHiddenFiles;
  }

  /** How many entries are there and not shown. */
  get hiddenCount(): number {
    return this.state.sortedEntries.length - this.visibleEntries.length;
  }

  private get selectedPaths(): readonly string[] {
    return this.state.selectedPaths;
  }

  /** Kept from key to key while there is a filter. */
  private get searchedNames(): readonly string[] {
    return this.visibleEntries.map(({ name }) => normalizeNeedle(name));
  }

  /** The rows. */
  get filteredEntries(): readonly FileSystemEntry[] {
    const needle = normalizeNeedle(this.filterText);
    if (!needle) return this.visibleEntries;
    const names = this.searchedNames;
    return this.visibleEntries.filter((_, index) => names[index].includes(needle));
  }

  get selectedPathSet(): ReadonlySet<string> {
    return new Set(this.selectedPaths);
  }

  /** What the actions work on: an entry that is selected but not shown takes part in none. */
  get selectedEntries(): readonly FileSystemEntry[] {
    return pickByPath(this.filteredEntries, this.selectedPathSet);
  }

  /** The row that the find stands on; -1 when there is none. */
  get searchResultIndex(): number {
    const { length } = this.filteredEntries;
    if (!this.filterText || length === 0) return -1;
    return this.resultIndex < length ? this.resultIndex : 0;
  }

  /** Makes a tab the active one, or takes note of its new state. It is listed once its shell has started. */
  showTab(tab: TerminalTab): void {
    if (tab.id !== this.tab.id) this.resultIndex = 0;
    this.tab = tab;
    const { runtimeState = 'initializing' } = tab;
    const hasStarted = runtimeState !== 'initializing' && this.#store.isKnownToHost(tab.id);
    const { hasBootstrapped, currentPath, pathInput } = this.state;
    if (!hasStarted || isDisconnected(tab) || hasBootstrapped) return;
    void this.#listings.loadDirectory(tab.id, currentPath, currentPath ? { pathInput } : {});
  }

  /** Without a path, to the tab's default directory. */
  navigateDirectory(path?: string): void {
    void this.#listings.loadDirectory(this.tab.id, path);
  }

  openParent(): void {
    const parent = parentPath(this.currentPath);
    if (parent) this.navigateDirectory(parent);
  }

  openTypedPath(): void {
    const { pathInput, currentPath } = this.state;
    this.navigateDirectory(
      pathInput === currentPath ? currentPath : typedPath(pathInput.trim(), currentPath),
    );
  }

  setPathInput(pathInput: string): void {
    this.#update({ pathInput });
  }

  select(entry: FileSystemEntry, keys: SelectionKeys = {}): void {
    this.#update({
      ...selectByClick(this.state, this.filteredEntries, entry.path, keys),
      statusMessage: null,
    });
    if (this.filterText) this.resultIndex = this.filteredEntries.indexOf(entry);
  }

  /** What a menu or a drag that starts on a row works on: the selection when the row is part of it, else the row. */
  entriesAt(entry: FileSystemEntry): readonly FileSystemEntry[] {
    return this.selectedPathSet.has(entry.path) ? this.selectedEntries : [entry];
  }

  toggleHiddenFiles(): void {
    this.#update({ showHiddenFiles: !this.showHiddenFiles, statusMessage: null });
    this.#update(trimSelection(this.state, this.filteredEntries));
  }

  setFilter(query: string): void {
    if (query.trim() === this.filterText) return;
    this.filterText = query.trim();
    this.#goToResult(0);
  }

  stepResult(direction: SearchDirection): void {
    if (this.searchResultIndex < 0) return;
    this.#goToResult(cycleSearchIndex(this.searchResultIndex, this.filteredEntries.length, direction));
  }

  #goToResult(index: number): void {
    this.resultIndex = index;
    const result = this.filteredEntries[this.searchResultIndex];
    if (!result) return;
    this.#update(selectOnly(result.path));
    this.reveals.notify(index);
  }

  #update(changes: Partial<FileSystemPanelTabState>): void {
    this.#listings.updateTabState(this.tab.id, changes);
  }
}
