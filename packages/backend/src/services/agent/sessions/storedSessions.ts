import type { ChatHistoryEntry } from '@tovrel/shared/chat/chatSessions.ts';
import type { HistoryServices } from '../AgentRuntime.ts';

/** The stored conversations under the titles, counts and previews that the chat view gives them. */
export function getAllChatHistory({
  chatHistoryService,
  uiHistoryService,
}: HistoryServices): ChatHistoryEntry[] {
  const views = new Map(uiHistoryService.getAllSessionSummaries().map((view) => [view.id, view]));
  return chatHistoryService.getAllSessionSummaries().map((stored) => {
    const view = views.get(stored.id);
    return {
      ...stored,
      title: view?.title || stored.title,
      messagesCount: view?.messagesCount ?? 0,
      lastMessagePreview: view?.lastMessagePreview ?? '',
      waitsForUser: uiHistoryService.getQuestions(stored.id).length > 0,
    };
  });
}

export function renameChatSession(histories: HistoryServices, sessionId: string, title: string): void {
  histories.chatHistoryService.renameSession(sessionId, title);
  histories.uiHistoryService.renameSession(sessionId, title);
}
