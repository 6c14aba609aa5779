import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { sanitizeCompressionAfterRollback } from '../../AgentHelper/utils/messages/rollbackRepair.ts';
import type { HistoryServices } from '../AgentRuntime.ts';
import { COMPACTION_PROTECTED_NORMAL_USER_ROUNDS } from '../compaction/historyCompaction.ts';
import { restoreMessages, type StoredEntry } from './restoreMessages.ts';

/** What cutting a conversation needs of the agent. */
export interface Histories {
  readonly services: HistoryServices;
  readonly settings: Pick<BackendSettings, 'debugMode'> | null;
}

/** The ids by which a stored message is known; a damaged record has only its key. */
export function idsOf([key, message]: StoredEntry): string[] {
  return [key, (message?.data && getMessageId(message)) || key];
}

export function findStoredMessageIndex(entries: readonly StoredEntry[], messageId: string): number {
  return entries.findIndex((entry) => idsOf(entry).includes(messageId));
}

/** The chat view shows more than is stored: such a message stands behind the nearest stored one before it. */
export function findUiAnchoredBranchCutIndex(
  entries: readonly StoredEntry[],
  view: readonly UiMessage[],
  messageId: string,
): number | undefined {
  const target = view.findIndex(({ backendMessageId }) => backendMessageId === messageId);
  if (target === -1) return undefined;
  const storedIndexes = new Map(
    entries.flatMap((entry, index) => idsOf(entry).map((id) => [id, index] as const)),
  );
  const anchor = view
    .slice(0, target)
    .findLast(({ backendMessageId }) => storedIndexes.has(backendMessageId ?? ''));
  return anchor ? storedIndexes.get(anchor.backendMessageId ?? '')! + 1 : 0;
}

/** What stays of a conversation that ends before `cutIndex`, ready for its next run. */
export function prepareMessagesBeforeCutIndex(
  entries: readonly StoredEntry[],
  cutIndex: number,
  sessionId: string,
): readonly ChatMessage[] {
  const kept = restoreMessages(
    entries.slice(0, cutIndex),
    'while preparing branch/rollback history',
    sessionId,
  );
  return sanitizeCompressionAfterRollback(kept, {
    protectedNormalRounds: COMPACTION_PROTECTED_NORMAL_USER_ROUNDS,
  }).messages;
}
