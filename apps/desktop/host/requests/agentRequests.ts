/*
 * Answers the pages' requests about chats and agent tasks. Most handlers drop the page and pass
 * their arguments on to the gateway, which runs tasks and changes sessions; stored history is read
 * from the agent and UI history services. What remains here is fitting arguments and results to
 * the page, such as a default export mode or a transcript cut into parts.
 */
import { randomUUID } from 'node:crypto';
import type { AgentRequests } from '@tovrel/shared/desktop/agent.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { takeTranscriptPart } from '../chats/takeTranscriptPart.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import type { RequestContext } from './Collaborators.ts';
import { exportHistory } from './exportHistory.ts';

const log = logger('DesktopGatewayIpcAdapter');

/**
 * The return type asks for a handler for each channel of AgentRequests, with the asking page as
 * the first argument. For the outlines, a chat that has none is left out, so the answer can be
 * shorter than the list of ids.
 */
export function agentRequests(context: RequestContext): RequestHandlers<keyof AgentRequests> {
  const { gatewayService: gateway, agentService: agent, uiHistoryService: uiHistory } = context;
  return {
    // The connection manager names no chat. Without an id nobody could open one to read it or to answer its questions.
    'agent:startTask': (_page, sessionId, ...task) =>
      gateway.dispatchTask(sessionId || randomUUID(), ...task),
    'agent:stopTask': (_page, sessionId) => gateway.stopTask(sessionId),
    'agent:replyMessage'(_page, messageId, reply) {
      // Logs the id only, not what the user wrote.
      log.info(`Reply to message ${messageId}`);
      return gateway.submitFeedback(messageId, reply);
    },
    'agent:replyCommandApproval': (_page, approvalId, decision) =>
      gateway.submitFeedback(approvalId, { decision }),
    'agent:deleteChatSession': (_page, sessionId) => gateway.deleteChatSession(sessionId),
    'agent:deleteChatSessions': (_page, sessionIds) => gateway.deleteChatSessions(sessionIds),
    'agent:renameSession': (_page, sessionId, title) => gateway.renameSession(sessionId, title),
    'agent:exportHistory': (page, sessionId, mode) =>
      exportHistory(context, page, sessionId, mode === 'simple' ? mode : 'detailed'),
    'agent:getAllChatHistory': () => agent.getAllChatHistory(),
    'agent:loadChatSession'(_page, sessionId) {
      const session = agent.loadChatSession(sessionId);
      // The page gets the messages as a plain object keyed by the entries' keys. If no session is
      // found, the empty result is passed on as it is.
      return session && { ...session, messages: Object.fromEntries(session.messages) };
    },
    'agent:getUiMessages': (_page, sessionId) => uiHistory.getMessages(sessionId),
    'agent:outlineChats': (_page, sessionIds) => sessionIds.flatMap((id) => gateway.outlineSession(id) ?? []),
    'agent:readTranscript': (_page, sessionId, beforeMessageId) =>
      takeTranscriptPart(uiHistory.getMessages(sessionId), beforeMessageId),
    'agent:formatMessagesMarkdown': (_page, ...messages) =>
      uiHistory.toReadableMarkdownFragmentByMessageIds(...messages),
    'session:get'(_page, sessionId) {
      const session = gateway.getSessionSnapshot(sessionId);
      // Here a missing session is an error that the page's request fails with, unlike in
      // agent:loadChatSession, which answers with nothing.
      if (!session) throw new Error(`Session not found: ${sessionId}`);
      return { session };
    },
    'agent:rollbackToMessage': (_page, ...message) => gateway.rollbackSessionToMessage(...message),
    'agent:branchFromMessage': (_page, ...message) => gateway.branchSessionFromMessage(...message),
  };
}
