import { mix } from '@tovrel/shared/colors.ts';
import type { ISearchOptions } from '@xterm/addon-search';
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

/** The add-on counts matches only when it may mark them, and takes opaque colours only: so amber is mixed in. */
function searchOptions(): ISearchOptions {
  const style = getComputedStyle(document.documentElement);
  const amber = (share: number) =>
    mix(style.getPropertyValue('--color-surface'), style.getPropertyValue('--color-warning'), share);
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
  const runtime = () => runtimePool.get(terminalId);
  const find = (direction: 'findNext' | 'findPrevious') => (query: string) => {
    if (query.trim()) runtime()?.searchAddon[direction](query.trim(), searchOptions());
  };
  const clearSearch = () => {
    runtime()?.searchAddon.clearDecorations();
    runtime()?.term.clearSelection();
    emitClearedResults();
  };
  const findNext = find('findNext');
  return {
    setSearchQuery: (query) => (query.trim() ? findNext(query) : clearSearch()),
    findNext,
    findPrevious: find('findPrevious'),
    clearSearch,
  };
}
