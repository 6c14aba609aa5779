import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { type EntrySelection, NO_SELECTION } from '../rules/selection.ts';

/** A listing in the panel's order. Ordering a large directory takes many frames, so it is not done while drawing. */
export interface OrderedListing {
  sortedEntries: readonly FileSystemEntry[];
  unhiddenEntries: readonly FileSystemEntry[];
}

/** What a file panel knows of one of its tabs. */
export interface FileSystemPanelTabState extends EntrySelection, OrderedListing {
  /** A listing has been asked for over the present connection, whatever came of it. */
  hasBootstrapped: boolean;
  /** Empty until a listing has succeeded. */
  currentPath: string;
  pathInput: string;
  /** As the host listed them. */
  entries: readonly FileSystemEntry[];
  showHiddenFiles: boolean;
  loading: boolean;
  /** An entry is being created, renamed or deleted. */
  busy: boolean;
  errorMessage: string | null;
  statusMessage: string | null;
}

export function createInitialTabState(): FileSystemPanelTabState {
  return {
    hasBootstrapped: false,
    currentPath: '',
    pathInput: '',
    entries: [],
    sortedEntries: [],
    unhiddenEntries: [],
    showHiddenFiles: false,
    loading: false,
    busy: false,
    errorMessage: null,
    statusMessage: null,
    ...NO_SELECTION,
  };
}

export function visibleEntriesOf(
  state: OrderedListing & { showHiddenFiles: boolean },
): readonly FileSystemEntry[] {
  return state.showHiddenFiles ? state.sortedEntries : state.unhiddenEntries;
}
