import type { UnseenEnd } from '../terminals/unseenEnds.ts';
import type { ChatMessage } from './chatMessages.ts';

/** A reference to a stored chat image. */
export interface ImageAttachmentRef {
  attachmentId: string;
  fileName?: string;
  mimeType?: string;
  sizeBytes?: number;
  sha256?: string;
  /** A small preview made by the client; never stored. */
  previewDataUrl?: string;
  /** Whether the bytes can be read on this host. */
  status?: 'ready' | 'missing';
}

export type StartMode = 'normal' | 'inserted';
export type EventLevel = 'info' | 'warning';

/**
 * What the agent does, as its user sees it. `messageId` is the backend message id that the chat-view message
 * carries too, and `tabName` names the machine. Absent fields are left out of the record, and no credential travels in an
 * event.
 */
export type AgentEvent =
  | {
      type: 'user_input';
      messageId: string;
      content: string;
      inputKind: StartMode;
      inputImages?: ImageAttachmentRef[];
    }
  | { type: 'say'; messageId: string; content: string }
  | {
      type: 'sub_tool_started';
      messageId: string;
      title: string;
      hint?: string;
      toolName?: string;
      input?: string;
      level?: EventLevel;
    }
  | { type: 'sub_tool_delta'; messageId: string; outputDelta: string }
  | { type: 'sub_tool_finished'; messageId: string }
  | {
      type: 'tool_call';
      messageId: string;
      toolName: string;
      tabName?: string;
      input: string;
      output: string;
    }
  | {
      type: 'file_edit';
      messageId: string;
      toolName: 'write_file' | 'edit_file' | 'create_or_edit';
      tabName: string;
      filePath: string;
      action: 'created' | 'edited' | 'error';
      diff: string;
      output: string;
    }
  | {
      type: 'file_read';
      messageId: string;
      level: EventLevel;
      tabName?: string;
      filePath: string;
      input: string;
      output: string;
    }
  | {
      type: 'command_started';
      messageId: string;
      command: string;
      commandId: string;
      tabName: string;
      isNowait: boolean;
    }
  | {
      type: 'command_waits';
      messageId: string;
      commandId: string;
      /** Whether it waits for a line that somebody has begun in its tab. */
      isLineAwaited: boolean;
    }
  | {
      type: 'command_finished';
      messageId: string;
      command: string;
      commandId: string;
      tabName: string;
      exitCode: number;
      /** The exit code stands for none, because it was not seen. */
      unseen?: UnseenEnd;
      outputDelta: string;
      isNowait?: boolean;
    }
  | {
      type: 'command_ask';
      messageId: string;
      approvalId: string;
      command: string;
      toolName: string;
      /** Where the command would run; several names are parted by commas. */
      tabName?: string;
      decision?: 'allow' | 'deny';
    }
  | { type: 'alert'; messageId: string; message: string; level: EventLevel }
  | { type: 'tokens_count'; modelName: string; totalTokens: number; maxTokens: number }
  | {
      type: 'compaction_boundary';
      messageId: string;
      boundaryTargetMessageId?: string;
      boundaryPreviousMessageId?: string;
      summaryMessageId: string;
      protectedNormalRounds: number;
    }
  | { type: 'remove_message'; messageId: string }
  | { type: 'debug_history'; history: ChatMessage[] }
  | { type: 'done' }
  | { type: 'error'; message: string; details?: string }
  | { type: 'rollback'; messageId: string };

export type AgentEventSender = (sessionId: string, event: AgentEvent) => void;

/** What a user sends to start a run. */
export type UserInputPayload = string | { text: string; images?: ImageAttachmentRef[] };
