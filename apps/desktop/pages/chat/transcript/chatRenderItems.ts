import { isRetryHint, type UiMessage, type UiMessageType } from '@tovrel/shared/chat/chatView.ts';
import type { ChatDisplayMode } from '@tovrel/shared/settings/uiSettings.ts';
import type { MarkdownBlock } from '../markdown/splitMarkdownBlocks.ts';

/** As much of a session as its rows are made from. */
export interface Transcript {
  messageIds: readonly string[];
  messagesById: Record<'get' | 'peek', (id: string) => UiMessage | undefined>;
}

export type ChatRowDisplayKind = 'hidden' | 'boundary' | 'user' | 'assistant';

/** One row of the transcript. */
export interface ChatRenderItem {
  /** The row's message; of a group of steps, the first. A long answer has further rows, numbered behind its id. */
  id: string;
  messageId: string;
  /** What the row shows of a long answer. */
  answerPart?: readonly MarkdownBlock[];
  kind: Exclude<ChatRowDisplayKind, 'hidden'>;
  /** In px, until the row has been measured. */
  estimatedHeight: number;
  /** The row can still grow. */
  streaming: boolean;
  mergeWithPreviousAssistant: boolean;
  showAssistantRoleLabel: boolean;
  /** The row ends a finished turn, and carries the controls that the next two fields are for. */
  showAssistantGroupCopy: boolean;
  assistantGroupMessageIds: readonly string[];
  assistantGroupBranchMessageId: string | null;
  /** The tool steps that the seamless mode folds into this row. */
  seamlessGroupMessageIds?: readonly string[];
}

/** In px. A message of these types is the assistant's, whatever its role. */
const SPECIAL_ASSISTANT_TYPES: Partial<Record<UiMessageType, number>> = {
  command: 168,
  tool_call: 150,
  file_edit: 176,
  sub_tool: 160,
  reasoning: 160,
  compaction: 160,
  ask: 132,
  alert: 118,
  error: 118,
};
const SEAMLESS_TOOL_TYPES = new Set<UiMessageType>(['command', 'tool_call', 'file_edit', 'sub_tool']);
const NO_IDS: readonly string[] = [];

function isCompletedWhitespaceAssistantText(message: UiMessage): boolean {
  return (
    message.type === 'text' &&
    message.role === 'assistant' &&
    !message.streaming &&
    !/\S/.test(message.content)
  );
}

function isHiddenTailMessage(message: UiMessage): boolean {
  return message.type === 'tokens_count' || isCompletedWhitespaceAssistantText(message);
}

function isSeamlessOverlayMessage(message: UiMessage, isLast: boolean): boolean {
  return ['ask', 'error', 'alert'].includes(message.type) && (isLast || !isRetryHint(message));
}

/** `isLast` counts hidden messages too: a token count behind the reasoning hides it. */
function getRowDisplayKind(message: UiMessage, isLast: boolean): ChatRowDisplayKind {
  const { type, role } = message;
  if (isHiddenTailMessage(message)) return 'hidden';
  if (type === 'compaction_boundary') return 'boundary';
  if (role === 'user') return 'user';
  const isPassing =
    type === 'reasoning' || type === 'compaction' || (type === 'alert' && isRetryHint(message));
  if (isPassing && !isLast) return 'hidden';
  return type in SPECIAL_ASSISTANT_TYPES || role === 'assistant' ? 'assistant' : 'hidden';
}

function estimateRowHeight(message: UiMessage, kind: ChatRenderItem['kind']): number {
  if (kind === 'boundary') return 40;
  if (kind === 'user') return message.metadata?.inputImages?.length ? 156 : 92;
  return SPECIAL_ASSISTANT_TYPES[message.type] ?? 140;
}

/** Neighbouring assistant rows that are copied together, or one row of another kind. */
interface Run {
  kind: ChatRenderItem['kind'];
  isStepGroup: boolean;
  messages: UiMessage[];
}

// Plain loops here and below: they run once over thousands of messages, before the engine has optimised anything.
function collectRuns({ messageIds, messagesById }: Transcript, isSeamless: boolean): Run[] {
  const runs: Run[] = [];
  for (let index = 0; index < messageIds.length; index++) {
    const message = messagesById.peek(messageIds[index]);
    const isLast = index === messageIds.length - 1;
    if (!message || (isSeamless && isSeamlessOverlayMessage(message, isLast))) continue;
    const kind = getRowDisplayKind(message, isLast);
    if (kind === 'hidden') continue;
    const isStepGroup = isSeamless && kind === 'assistant' && SEAMLESS_TOOL_TYPES.has(message.type);
    const open = runs.at(-1);
    if (kind === 'assistant' && open?.kind === kind && open.isStepGroup === isStepGroup)
      open.messages.push(message);
    else runs.push({ kind, isStepGroup, messages: [message] });
  }
  return runs;
}

/** A boundary does not end a turn: what follows it decides. */
function endsTurn(runs: readonly Run[], index: number, isThinking: boolean): boolean {
  let next = index + 1;
  while (runs[next]?.kind === 'boundary') next++;
  return next < runs.length ? runs[next].kind === 'user' : !isThinking;
}

export function buildChatRenderItems(
  session: Transcript | null,
  isThinking: boolean,
  displayMode: ChatDisplayMode = 'classic',
): ChatRenderItem[] {
  const runs = session ? collectRuns(session, displayMode === 'seamless') : [];
  const items: ChatRenderItem[] = [];
  for (let index = 0; index < runs.length; index++) {
    const { kind, isStepGroup, messages } = runs[index];
    const isAssistant = kind === 'assistant';
    const ids = isAssistant ? messages.map(({ id }) => id) : NO_IDS;
    const streams = messages.some(({ streaming }) => streaming);
    const isComplete = isAssistant && !streams && endsTurn(runs, index, isThinking);
    const rowCount = isStepGroup ? 1 : messages.length;
    for (let row = 0; row < rowCount; row++) {
      const message = messages[row];
      const continues = isAssistant && items.at(-1)?.kind === 'assistant';
      const isTail = isComplete && row === rowCount - 1;
      items.push({
        id: message.id,
        messageId: message.id,
        kind,
        estimatedHeight: isStepGroup ? 48 + 22 * ids.length : estimateRowHeight(message, kind),
        streaming: streams && (isStepGroup || message.streaming === true),
        mergeWithPreviousAssistant: continues,
        showAssistantRoleLabel: isAssistant && !continues,
        showAssistantGroupCopy: isTail,
        assistantGroupMessageIds: isTail ? ids : NO_IDS,
        assistantGroupBranchMessageId: isTail ? ids.at(-1)! : null,
        seamlessGroupMessageIds: isStepGroup ? ids : undefined,
      });
    }
  }
  return items;
}

/** The unbroken run of approvals, errors and alerts at the session's end. */
export function resolveSeamlessOverlayMessages({ messageIds, messagesById }: Transcript): UiMessage[] {
  const trailing: UiMessage[] = [];
  for (let index = messageIds.length - 1; index >= 0; index--) {
    const message = messagesById.get(messageIds[index]);
    if (!message || isHiddenTailMessage(message)) continue;
    if (!isSeamlessOverlayMessage(message, index === messageIds.length - 1)) break;
    trailing.unshift(message);
  }
  return trailing;
}
