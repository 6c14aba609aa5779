import type { UnseenEnd } from '../terminals/unseenEnds.ts';
import type { EventLevel, ImageAttachmentRef, StartMode } from './agentEvents.ts';

export type UiMessageType =
  | 'text'
  | 'command'
  | 'tool_call'
  | 'file_edit'
  | 'sub_tool'
  | 'reasoning'
  | 'compaction'
  | 'ask'
  | 'alert'
  | 'error'
  | 'tokens_count'
  | 'compaction_boundary';

/** What a chat-view message carries beside its text; which fields are set follows from the message's type. */
export interface UiMessageMetadata {
  /** User texts. */
  inputKind?: StartMode;
  inputImages?: ImageAttachmentRef[];

  /** The machine that a step works on, by the name of its tab. */
  tabName?: string;

  /** Commands; `exitCode` is absent while the command runs. */
  commandId?: string;
  isNowait?: boolean;
  exitCode?: number;
  /** It is to run once a line that somebody has begun in its tab has been sent off or cleared. */
  isLineAwaited?: boolean;
  /** Its end was not seen, so the exit code says nothing. */
  unseen?: UnseenEnd;

  /** What a command, a tool call, a file edit or a progress block has produced so far. */
  output?: string;
  collapsed?: boolean;

  toolName?: string;
  filePath?: string;
  action?: 'created' | 'edited' | 'error';
  diff?: string;

  /** Progress blocks; alerts carry the level alone. */
  subToolTitle?: string;
  subToolHint?: string;
  subToolLevel?: EventLevel;

  /** Approval questions. */
  approvalId?: string;
  command?: string;
  decision?: 'allow' | 'deny';

  /** Errors. */
  details?: string;

  /** Token counts. */
  modelName?: string;
  totalTokens?: number;
  maxTokens?: number;

  /** Compaction boundaries: the backend ids that the marker holds on to. */
  compactionBoundaryTargetBackendMessageId?: string;
  compactionBoundaryPreviousBackendMessageId?: string;
  compactionBoundarySummaryBackendMessageId?: string;
  compactionBoundaryProtectedNormalRounds?: number;
}

/**
 * One message of the chat view. Messages are values: a change puts a changed copy in the message's place, so
 * whoever received a message keeps what it received.
 */
export interface UiMessage {
  /** Unique across all sessions; update actions name messages by it. */
  id: string;
  role: 'user' | 'assistant' | 'system';
  type: UiMessageType;
  content: string;
  metadata?: UiMessageMetadata;
  /** Creation time, milliseconds since the epoch. */
  timestamp: number;
  /** True while the message can still grow. */
  streaming?: boolean;
  /** The agent's own id of the step; anchors markers, rollbacks and branches. */
  backendMessageId?: string;
}

/** Why a command's end is not known; one that runs in the background has none yet. */
export function unseenEndOf({ exitCode, unseen, isNowait }: UiMessageMetadata = {}): UnseenEnd | undefined {
  return isNowait && exitCode === undefined ? 'went-on' : unseen;
}

export function isRetryHint({ type, metadata }: UiMessage): boolean {
  return type === 'alert' && metadata?.subToolLevel === 'info';
}

export interface UiSession {
  id: string;
  title: string;
  /** Oldest first. */
  messages: UiMessage[];
  /** Milliseconds since the epoch. */
  updatedAt: number;
}

export interface UiSessionSummary {
  id: string;
  title: string;
  updatedAt: number;
  messagesCount: number;
  lastMessagePreview: string;
}

/** One change of a session's message list, for clients that keep a copy of it. */
export type UiUpdateAction =
  | { type: 'ADD_MESSAGE'; sessionId: string; message: UiMessage }
  | {
      type: 'INSERT_MESSAGE';
      sessionId: string;
      message: UiMessage;
      /** The anchor by both its ids, so that a client finds it by either. */
      anchorMessageId: string;
      anchorBackendMessageId: string;
      placement: 'before' | 'after';
    }
  | { type: 'REMOVE_MESSAGE'; sessionId: string; messageId: string }
  | { type: 'APPEND_CONTENT'; sessionId: string; messageId: string; content: string }
  /** Appends to the `output` of the message's metadata. */
  | { type: 'APPEND_OUTPUT'; sessionId: string; messageId: string; outputDelta: string }
  /** Replaces the fields that the patch names; its `metadata` is the complete new metadata. */
  | { type: 'UPDATE_MESSAGE'; sessionId: string; messageId: string; patch: Partial<Omit<UiMessage, 'id'>> }
  /** The run's output in this session is complete. */
  | { type: 'DONE'; sessionId: string }
  /** `messageId` is a backend id: the first message that carries it goes, with everything after it. */
  | { type: 'ROLLBACK'; sessionId: string; messageId: string }
  | { type: 'SESSION_PROFILE_LOCKED'; sessionId: string; lockedProfileId: string | null }
  | { type: 'SESSION_READY'; sessionId: string };

export interface GatewaySessionSummary {
  id: string;
  title: string;
  updatedAt: number;
  messagesCount: number;
  lastMessagePreview: string;
  isBusy: boolean;
  /** Set while the session is busy. */
  lockedProfileId: string | null;
}

/** What a window tells of a chat whose transcript it has not read. */
export interface ChatOutline extends Omit<GatewaySessionSummary, 'lastMessagePreview'> {
  /** Those of the agent that wait for the user. */
  questions: UiMessage[];
}

/** A part of a transcript, which can be longer than one answer. */
export interface TranscriptPart {
  messages: UiMessage[];
  /** How many messages stand before them. */
  earlierCount: number;
}

export interface GatewaySessionSnapshot
  extends Omit<GatewaySessionSummary, 'messagesCount' | 'lastMessagePreview'> {
  messages: UiMessage[];
}
