/*
 * Turns agent events into the content and metadata of chat messages, without touching a session.
 * An event's type selects a function in the table, which fills gaps with placeholders and returns
 * a draft; a type without an entry has no draft. Commands and progress blocks start out as
 * streaming with empty output, and `finishCommand` later computes the metadata that a command's
 * message has after its end. Nothing here changes its input or assigns ids or times.
 */
import type {
  AgentEvent,
  EventLevel,
  ImageAttachmentRef,
  StartMode,
} from '@tovrel/shared/chat/agentEvents.ts';
import type { UiMessage, UiMessageMetadata } from '@tovrel/shared/chat/chatView.ts';
import type { UnseenEnd } from '@tovrel/shared/terminals/unseenEnds.ts';

/**
 * What the chat view reads of an agent event. Any field may be missing: events also come from plugins and from other
 * versions, and a message with a placeholder is better than none.
 */
export interface AgentEventFields {
  /**
   * The one field that must be there, as it selects the draft function.
   */
  type: AgentEvent['type'];
  messageId?: string;
  content?: string;
  message?: string;
  details?: string;
  level?: EventLevel;
  title?: string;
  hint?: string;
  toolName?: string;
  input?: string;
  output?: string;
  outputDelta?: string;
  inputKind?: StartMode;
  inputImages?: ImageAttachmentRef[];
  command?: string;
  commandId?: string;
  tabName?: string;
  isNowait?: boolean;
  exitCode?: number;
  isLineAwaited?: boolean;
  unseen?: UnseenEnd;
  approvalId?: string;
  decision?: 'allow' | 'deny';
  filePath?: string;
  action?: 'created' | 'edited' | 'error';
  diff?: string;
  modelName?: string;
  totalTokens?: number;
  maxTokens?: number;
  boundaryTargetMessageId?: string;
  boundaryPreviousMessageId?: string;
  summaryMessageId?: string;
  protectedNormalRounds?: number;
}

/** A message before it has its ids and its time. */
export type MessageDraft = Pick<UiMessage, 'role' | 'type' | 'content' | 'metadata' | 'streaming'>;

/** How each event that adds a message at the end of the chat view describes it. */
export const MESSAGE_DRAFTS: Partial<Record<AgentEvent['type'], (event: AgentEventFields) => MessageDraft>> =
  {
    // An empty image list becomes undefined, and JSON.stringify leaves such a key out. The stored
    // text then lacks the key that the image query in `UiSessionTables` searches for, so messages
    // without images are not read there.
    user_input: (event) => ({
      role: 'user',
      type: 'text',
      content: event.content ?? '',
      metadata: {
        inputKind: event.inputKind ?? 'normal',
        inputImages: event.inputImages?.length ? event.inputImages : undefined,
      },
    }),
    // The output starts as an empty string and the message as streaming, because the command has
    // only begun. `||` also replaces an empty tab name, and a missing `isNowait` counts as false.
    command_started: (event) => ({
      role: 'assistant',
      type: 'command',
      content: event.command ?? '',
      metadata: {
        commandId: event.commandId,
        tabName: event.tabName || 'Terminal',
        output: '',
        isNowait: event.isNowait === true,
        collapsed: false,
      },
      streaming: true,
    }),
    // Input and output arrive in the same event, so the message is complete at once: the input is
    // its content, the output goes into the metadata.
    tool_call: (event) => ({
      role: 'assistant',
      type: 'tool_call',
      content: event.input ?? '',
      metadata: {
        toolName: event.toolName || 'Tool Call',
        tabName: event.tabName,
        output: event.output ?? '',
      },
      streaming: false,
    }),
    // The output is kept twice, as content and in the metadata. An event that does not name its
    // action is shown as an edit.
    file_edit: (event) => ({
      role: 'assistant',
      type: 'file_edit',
      content: event.output ?? '',
      metadata: {
        toolName: event.toolName || 'create_or_edit',
        tabName: event.tabName,
        filePath: event.filePath,
        action: event.action || 'edited',
        diff: event.diff ?? '',
        output: event.output ?? '',
      },
      streaming: false,
    }),
    // Shown as a progress block that is already complete. A level in the event wins; otherwise the
    // output decides: "Error: no such file" gives a warning, while "2 errors" or no output at all
    // gives info. The prefix is case-sensitive.
    file_read: (event) => ({
      role: 'assistant',
      type: 'sub_tool',
      content: event.output ?? '',
      metadata: {
        subToolTitle: `Read: ${event.filePath || 'unknown'}`,
        tabName: event.tabName,
        subToolLevel: event.level ?? (event.output?.startsWith('Error:') ? 'warning' : 'info'),
        output: event.output ?? '',
        collapsed: true,
      },
      streaming: false,
    }),
    // The title shown and the message type come from the same two fields in the same order, so
    // heading and kind agree. The content stays empty at the start.
    sub_tool_started: (event) => ({
      role: 'assistant',
      type: getSubToolMessageType(event),
      content: '',
      metadata: {
        subToolTitle: event.title || event.toolName || 'Sub Tool',
        subToolHint: event.hint,
        output: '',
        subToolLevel: event.level ?? 'info',
        collapsed: true,
      },
      streaming: true,
    }),
    // The type `ask` has consequences in `UIHistoryService`: such messages are left out of what is
    // stored, are listed as open questions, and keep their session in memory.
    command_ask: (event) => ({
      role: 'system',
      type: 'ask',
      content: event.command ?? '',
      metadata: {
        approvalId: event.approvalId,
        toolName: event.toolName || 'Command',
        tabName: event.tabName,
        command: event.command ?? '',
        decision: event.decision,
      },
      streaming: false,
    }),
    // An empty text gets the placeholder too, not just a missing one. `streaming` is left out,
    // which the tables store as 0.
    alert: (event) => ({
      role: 'system',
      type: 'alert',
      content: event.message || 'Unknown alert',
      metadata: { subToolLevel: event.level ?? 'warning' },
    }),
    error: (event) => ({
      role: 'system',
      type: 'error',
      content: event.message || 'Unknown error',
      metadata: { details: event.details ?? '' },
    }),
    // Missing numbers stay undefined, so an unknown count is not shown as zero.
    tokens_count: (event) => ({
      role: 'system',
      type: 'tokens_count',
      content: '',
      metadata: { modelName: event.modelName, totalTokens: event.totalTokens, maxTokens: event.maxTokens },
    }),
  };

/** Progress blocks are told apart by their heading. */
function getSubToolMessageType({
  title,
  toolName,
}: AgentEventFields): 'reasoning' | 'compaction' | 'sub_tool' {
  // The title hides the tool name unless it is missing or empty: " Reasoning: plan" gives
  // `reasoning`, but the title "Step 1" with the tool name "reasoning" gives `sub_tool`. Only the
  // start of the heading counts, in any case.
  const heading = (title || toolName || '').trim().toLowerCase();
  if (heading.startsWith('reasoning')) return 'reasoning';
  if (heading.startsWith('compaction')) return 'compaction';
  return 'sub_tool';
}

/** What a finished command leaves in its message's metadata. Of one that went on at first, its end says all. */
export function finishCommand(
  metadata: UiMessageMetadata | undefined,
  event: AgentEventFields,
): UiMessageMetadata {
  // Output gathered so far is kept, except for a command marked `went-on`, where the event's
  // output replaces it. With "a" before, a delta "b" and the message "timeout", the result is
  // "ab", then "Error: timeout" on its own line; after `went-on` it is "b" and that same line.
  const before = metadata?.unseen === 'went-on' ? undefined : metadata?.output;
  const failure = event.message ? `\nError: ${event.message}` : '';
  // The old metadata is spread first so that the fields below override it, even with undefined:
  // that is how the `went-on` mark and `isLineAwaited` are cleared. `isNowait` alone falls back to
  // its old value when the event does not carry it.
  return {
    ...metadata,
    exitCode: event.exitCode,
    isLineAwaited: undefined,
    unseen: event.unseen,
    output: (before ?? '') + (event.outputDelta ?? '') + failure,
    isNowait: event.isNowait ?? metadata?.isNowait,
  };
}
