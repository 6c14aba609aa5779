import type { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import { searchChatHistoryBounded } from '../../history/historySearch.ts';
import type { HistoryBridge } from './serviceBridges.ts';

export function createHistoryBridge(store: HistorySqliteStore): HistoryBridge {
  return {
    searchBounded: (query, options) =>
      searchChatHistoryBounded(
        () => store.listChatSessionSummaries(),
        (sessionId) => store.openChatSession(sessionId),
        query,
        options,
      ),
  };
}
