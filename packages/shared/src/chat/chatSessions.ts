import type { ChatMessage } from './chatMessages.ts';

/** One message of a stored conversation. */
export interface StoredChatMessage {
  id: string;
  /** The kind of the record: "human", "ai", "system", "tool", or "unknown" when it carries none. */
  type: string;
  data: ChatMessage;
}

/** A conversation as the history database keeps it. Times are milliseconds since the epoch. */
export interface StoredChatSession {
  id: string;
  title: string;
  messages: StoredChatMessage[];
  /** The message count of the last save after an aborted or failed run, else 0. */
  lastCheckpointOffset: number;
  /** The token limit of the model profile that ran last. */
  lastProfileMaxTokens?: number;
  createdAt: number;
  updatedAt: number;
}

export interface ChatSessionSummary extends Omit<StoredChatSession, 'messages'> {
  messagesCount: number;
}

/** A conversation as the agent holds it: its messages by id, in transcript order. */
export interface ChatSession {
  id: string;
  title: string;
  messages: Map<string, ChatMessage>;
  lastCheckpointOffset: number;
  lastProfileMaxTokens?: number;
}

export interface RollbackResult {
  ok: boolean;
  /** Stored messages, the target included. */
  removedCount: number;
}

export type BranchResult =
  { ok: true; sessionId: string; title: string; messageCount: number } | { ok: false; reason: string };

/** A stored conversation as the history list shows it. */
export interface ChatHistoryEntry extends ChatSessionSummary {
  lastMessagePreview: string;
  /** The agent has asked something there that nobody has answered. */
  waitsForUser: boolean;
}

export type HistoryExportMode = 'simple' | 'detailed';
