import type { StartMode, UserInputPayload } from '../chat/agentEvents.ts';
import type { ChatMessage } from '../chat/chatMessages.ts';
import type {
  BranchResult,
  ChatHistoryEntry,
  ChatSession,
  HistoryExportMode,
  RollbackResult,
} from '../chat/chatSessions.ts';
import type {
  ChatOutline,
  GatewaySessionSnapshot,
  TranscriptPart,
  UiMessage,
  UiUpdateAction,
} from '../chat/chatView.ts';

export type ApprovalDecision = 'allow' | 'deny';

/** The answer to an approval question, or the wish to end a wait. */
export type MessageReply = { decision: ApprovalDecision } | { type: 'SKIP_WAIT' };

export interface LoadedChatSession extends Omit<ChatSession, 'messages'> {
  messages: Record<string, ChatMessage>;
}

export interface AgentRequests {
  /** Answers only when the run has ended. */
  'agent:startTask'(
    sessionId: string,
    userInput: UserInputPayload,
    options?: { startMode?: StartMode },
  ): void;
  'agent:stopTask'(sessionId: string): void;
  'agent:getAllChatHistory'(): ChatHistoryEntry[];
  'agent:loadChatSession'(sessionId: string): LoadedChatSession | null;
  'agent:getUiMessages'(sessionId: string): UiMessage[];
  /** Leaves out those that nobody knows. */
  'agent:outlineChats'(sessionIds: readonly string[]): ChatOutline[];
  /** What stands right before the message, or the end of the transcript. */
  'agent:readTranscript'(sessionId: string, beforeMessageId: string | null): TranscriptPart;
  'session:get'(sessionId: string): { session: GatewaySessionSnapshot };
  'agent:deleteChatSession'(sessionId: string): void;
  'agent:deleteChatSessions'(sessionIds: string[]): void;
  'agent:rollbackToMessage'(sessionId: string, messageId: string): RollbackResult;
  'agent:branchFromMessage'(sessionId: string, messageId: string): BranchResult;
  'agent:replyMessage'(messageId: string, reply: MessageReply): { ok: true };
  /** Asks the user for a file and writes it; a cancelled question is no failure. */
  'agent:exportHistory'(sessionId: string, mode?: HistoryExportMode): void;
  'agent:formatMessagesMarkdown'(sessionId: string, messageIds: string[]): string;
  'agent:renameSession'(sessionId: string, newTitle: string): void;
  'agent:replyCommandApproval'(approvalId: string, decision: ApprovalDecision): { ok: true };
}

export interface AgentPushes {
  'agent:ui-update': UiUpdateAction;
  /** A window or a remote client has renamed a chat, which others may have open too. */
  'agent:sessionRenamed': { sessionId: string; title: string };
  'agent:sessionsDeleted': { sessionIds: readonly string[] };
}

export const AGENT_GROUPS = {
  agent: {
    startTask: 'agent:startTask',
    stopTask: 'agent:stopTask',
    getAllChatHistory: 'agent:getAllChatHistory',
    loadChatSession: 'agent:loadChatSession',
    getUiMessages: 'agent:getUiMessages',
    outlineChats: 'agent:outlineChats',
    readTranscript: 'agent:readTranscript',
    deleteChatSession: 'agent:deleteChatSession',
    deleteChatSessions: 'agent:deleteChatSessions',
    rollbackToMessage: 'agent:rollbackToMessage',
    branchFromMessage: 'agent:branchFromMessage',
    replyMessage: 'agent:replyMessage',
    exportHistory: 'agent:exportHistory',
    formatMessagesMarkdown: 'agent:formatMessagesMarkdown',
    renameSession: 'agent:renameSession',
    replyCommandApproval: 'agent:replyCommandApproval',
    onUiUpdate: 'agent:ui-update',
    onSessionRenamed: 'agent:sessionRenamed',
    onSessionsDeleted: 'agent:sessionsDeleted',
  },
} as const;
