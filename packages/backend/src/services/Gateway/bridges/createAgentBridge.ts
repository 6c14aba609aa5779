/*
 * Serves stored chats to gateway methods from two sources, the agent's conversation and the view
 * that the UI history keeps of it. An export waits for the session's run, then insists on the
 * stored conversation but does without a view if there is none. The remaining methods hand their
 * call straight on.
 */
import type { ChatSession, StoredChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { buildConversationExport } from '../../history/buildConversationExport.ts';
import type { UIHistoryService } from '../../history/UIHistoryService.ts';
import type { GatewayService } from '../GatewayService.ts';
import type { AgentBridge } from './serviceBridges.ts';

interface StoredConversations {
  exportChatSession(sessionId: string): StoredChatSession | null;
  loadChatSession(sessionId: string): ChatSession | null;
  getAllChatHistory(): unknown;
}

export function createAgentBridge(
  gateway: GatewayService,
  agent: StoredConversations,
  uiHistory: UIHistoryService,
) {
  return {
    async exportHistory(sessionId, mode) {
      // The document holds the run in progress to its end.
      await gateway.waitForRunCompletion(sessionId);
      const stored = agent.exportChatSession(sessionId);
      if (!stored) throw new Error(`Session with ID ${sessionId} not found`);
      const view = uiHistory.getSession(sessionId);
      if (mode === 'detailed') return { ...buildConversationExport(stored, view), mode };
      // An empty title in the view also falls back to the stored one. Without a view, the export
      // is rendered from an empty message list.
      const title = view?.title || stored.title;
      return { sessionId, mode, title, content: uiHistory.toReadableMarkdown(view?.messages ?? [], title) };
    },
    getAllChatHistory: () => agent.getAllChatHistory(),
    loadChatSession: (sessionId) => agent.loadChatSession(sessionId),
    getUiMessages: (sessionId) => uiHistory.getMessages(sessionId),
  } satisfies AgentBridge;
}
