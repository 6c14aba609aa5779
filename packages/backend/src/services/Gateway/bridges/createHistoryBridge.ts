import type { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import { searchChatHistoryBounded } from '../../history/historySearch.ts';
import type { HistoryBridge } from './serviceBridges.ts';

export function createHistoryBridge(store: HistorySqliteStore): HistoryBridge {
  return {
    searchBounded(query, options) {
      // People know a chat by the title that its view has; the conversation's own is the same for all until a rename.
      const titles = new Map(store.listUiSessionSummaries().map(({ id, title }) => [id, title]));
      const open = (sessionId: string) => {
        const session = store.openChatSession(sessionId);
        return session && { ...session, title: titles.get(sessionId) || session.title };
      };
      return searchChatHistoryBounded(() => store.listChatSessionSummaries(), open, query, options);
    },
  };
}
