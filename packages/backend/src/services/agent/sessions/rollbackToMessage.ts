import type { RollbackResult } from '@tovrel/shared/chat/chatSessions.ts';
import { sanitizeStoredMessagesForChatRuntime } from '../../AgentHelper/utils/messages/storedMessages.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { deleteUnreferencedManagedFallbackExports } from '../compaction/fallbackExports.ts';
import {
  findStoredMessageIndex,
  findUiAnchoredBranchCutIndex,
  type Histories,
  prepareMessagesBeforeCutIndex,
} from './cutHistory.ts';
import { updateSessionFromMessages } from './updateSessionFromMessages.ts';

/**
 * Removes a message and everything after it from the stored conversation; the chat view is cut by its own event. A run
 * of the session must have ended: its save would bring everything back.
 */
export function rollbackToMessage(
  { services, settings, collaborators }: Histories & Partial<Pick<AgentRuntime, 'collaborators'>>,
  sessionId: string,
  messageId: string,
): RollbackResult {
  const session = services.chatHistoryService.loadSession(sessionId);
  const entries = [...(session?.messages ?? [])];
  const stored = findStoredMessageIndex(entries, messageId);
  const view = services.uiHistoryService.getMessages(sessionId);
  const index = stored === -1 ? findUiAnchoredBranchCutIndex(entries, view, messageId) : stored;
  if (!session || index === undefined) return { ok: false, removedCount: 0 };

  const keptMessages = prepareMessagesBeforeCutIndex(entries, index, sessionId);
  updateSessionFromMessages(session, keptMessages, session.lastProfileMaxTokens, {
    keepRawResponses: settings?.debugMode === true,
  });
  services.chatHistoryService.saveSession(session, { isAllOrNothing: true });
  const earlierMessages = sanitizeStoredMessagesForChatRuntime(
    entries.map(([, message]) => message),
  ).messages;
  deleteUnreferencedManagedFallbackExports(
    services.chatHistoryService,
    sessionId,
    earlierMessages,
    keptMessages,
  );
  const shownIndex = view.findIndex(({ backendMessageId }) => backendMessageId === messageId);
  if (shownIndex !== -1) {
    // The list of runs quotes their requests. A run begins a moment before its request is shown.
    collaborators?.agentRunLedger?.forgetRequests(sessionId, view[shownIndex - 1]?.timestamp);
    collaborators?.agentRunLedger?.dropOldVersions();
  }
  return { ok: true, removedCount: entries.length - index };
}
