import type { StoredChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiMessage, UiSession } from '@tovrel/shared/chat/chatView.ts';

/** Everything that is stored of one conversation, as a document for people to keep or to examine. */
export interface ConversationHistoryExport {
  sessionId: string;
  title: string;
  lastCheckpointOffset: number;
  /** Times are ISO-8601 texts. */
  createdAt: string;
  updatedAt: string;
  /** What the chat view shows. */
  frontendMessages: UiMessage[];
  /** What the models receive. */
  backendMessages: { messageId: string; messageType: string; messageData: unknown }[];
}

/** Both hosts export this document; a conversation need not have a chat view. */
export function buildConversationExport(
  stored: StoredChatSession,
  view: UiSession | null,
): ConversationHistoryExport {
  return {
    sessionId: stored.id,
    title: view?.title || stored.title,
    lastCheckpointOffset: stored.lastCheckpointOffset,
    createdAt: new Date(stored.createdAt).toISOString(),
    updatedAt: new Date(stored.updatedAt).toISOString(),
    frontendMessages: view?.messages ?? [],
    backendMessages: stored.messages.map(({ id, type, data }) => {
      return { messageId: id, messageType: type, messageData: data };
    }),
  };
}
