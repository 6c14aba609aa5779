import { mix } from '@tovrel/shared/themes/colors.ts';
import type { ISearchOptions } from '@xterm/addon-search';
import type { Terminal } from '@xterm/xterm';
import { runtimePool } from './runtime/runtimePool.ts';

export interface TerminalSearchResults {
  resultCount: number;
  /** -1 when no match is the current one. */
  resultIndex: number;
}

export const NO_SEARCH_RESULTS: TerminalSearchResults = { resultCount: 0, resultIndex: -1 };

/** What the panel's find bar does with a terminal. */
export interface TerminalSearchHandle {
  setSearchQuery(query: string): void;
  findNext(query: string): void;
  findPrevious(query: string): void;
  clearSearch(): void;
}

/** The add-on takes opaque colours only, so amber is mixed into the surface. */
function amber(share: number): string {
  const style = getComputedStyle(document.documentElement);
  return mix(style.getPropertyValue('--color-surface'), style.getPropertyValue('--color-warning'), share);
}

/** The current match is also selected, and the colour of a selection without the focus would hide its amber. */
function tintSelection({ options }: Terminal, color: string | undefined): void {
  if (options.theme?.selectionInactiveBackground === color) return;
  options.theme = { ...options.theme, selectionInactiveBackground: color };
}

/** The add-on counts matches only when it may mark them. */
function searchOptions(): ISearchOptions {
  return {
    caseSensitive: false,
    decorations: {
      matchBackground: amber(0.2),
      matchBorder: amber(0.35),
      matchOverviewRuler: amber(0.6),
      activeMatchBackground: amber(0.45),
      activeMatchBorder: amber(1),
      activeMatchColorOverviewRuler: amber(1),
    },
  };
}

export function createTerminalSearchHandle(
  terminalId: string,
  emitClearedResults: () => void,
): TerminalSearchHandle {
  const find = (direction: 'findNext' | 'findPrevious') => (query: string) => {
    const runtime = runtimePool.get(terminalId);
    if (!runtime || !query.trim()) return;
    tintSelection(runtime.term, `${amber(1)}80`);
    runtime.searchAddon[direction](query.trim(), searchOptions());
  };
  /** The first row in view when the search began: each letter of the query looks from there on, wherever the last has led. */
  let firstRow: number | undefined;
  const clearSearch = () => {
    firstRow = undefined;
    const runtime = runtimePool.get(terminalId);
    if (!runtime) return;
    tintSelection(runtime.term, undefined);
    runtime.searchAddon.clearDecorations();
    runtime.term.clearSelection();
    emitClearedResults();
  };
  const findBelow = find('findNext');
  const findPrevious = find('findPrevious');
  /** The add-on would follow the newest match with the oldest, which reads like one that has just come. */
  const findNext = (query: string) => {
    const rowOfMatch = () => runtimePool.get(terminalId)?.term.getSelectionPosition()?.start.y ?? 0;
    const row = rowOfMatch();
    findBelow(query);
    if (rowOfMatch() < row) findPrevious(query);
  };
  return {
    setSearchQuery(query) {
      const runtime = runtimePool.get(terminalId);
      if (!query.trim() || !runtime) return clearSearch();
      const { term, searchAddon } = runtime;
      // For a query that it knows the add-on would keep its marks, in the colours of an earlier theme.
      searchAddon.clearDecorations();
      const begin = firstRow ?? term.buffer.active.viewportY;
      firstRow = begin;
      // The add-on goes on from what is selected, and from the end of the scrollback to its oldest line.
      term.select(0, begin, 1);
      findBelow(query);
      const found = term.getSelectionPosition();
      if (!found || found.start.y >= begin) return;
      term.select(0, begin, 1);
      findPrevious(query);
    },
    findNext,
    findPrevious,
    clearSearch,
  };
}
