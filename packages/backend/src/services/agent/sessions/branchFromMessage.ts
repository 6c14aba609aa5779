import type { BranchResult, ChatSession } from '@tovrel/shared/chatSessions.ts';
import type { UiMessage } from '@tovrel/shared/chatView.ts';
import { singleLine } from '../../../util/singleLine.ts';
import {
  getFallbackCompactionHistoryExportService,
  rewriteFallbackCompactionExportsForBranch,
} from '../compaction/fallbackExports.ts';
import {
  findStoredMessageIndex,
  type Histories,
  idsOf,
  prepareMessagesBeforeCutIndex,
} from './cutHistory.ts';
import type { StoredEntry } from './restoreMessages.ts';
import { updateSessionFromMessages } from './updateSessionFromMessages.ts';

/** Copies a conversation up to and including a message into a new session; a failure leaves nothing of it behind. */
export function branchFromMessage(
  { services, settings }: Histories,
  sourceSessionId: string,
  messageId: string,
  branchSessionId: string,
): BranchResult {
  const { chatHistoryService, uiHistoryService } = services;
  const source = chatHistoryService.loadSession(sourceSessionId);
  if (!source) return { ok: false, reason: 'Source session not found.' };
  const entries = [...source.messages];
  const view = uiHistoryService.getSession(sourceSessionId);
  const cutIndex = findBranchCutIndex(entries, view?.messages ?? [], messageId);
  if (cutIndex === undefined) return { ok: false, reason: 'Branch target message not found.' };

  const title = buildBranchTitle(singleLine(view?.title ?? '') || source.title);
  const branch: ChatSession = { id: branchSessionId, title, messages: new Map(), lastCheckpointOffset: 0 };
  let result: BranchResult | undefined;
  try {
    const messages = rewriteFallbackCompactionExportsForBranch(
      chatHistoryService,
      prepareMessagesBeforeCutIndex(entries, cutIndex, sourceSessionId),
      sourceSessionId,
      branchSessionId,
    );
    updateSessionFromMessages(branch, messages, source.lastProfileMaxTokens, {
      keepRawResponses: settings?.debugMode === true,
    });
    chatHistoryService.saveSession(branch);
    result = uiHistoryService.branchFromMessage(sourceSessionId, branchSessionId, messageId, title);
    return result;
  } finally {
    if (!result?.ok) {
      uiHistoryService.deleteSession(branchSessionId);
      getFallbackCompactionHistoryExportService(chatHistoryService).deleteExportsForSession(branchSessionId);
      chatHistoryService.deleteSession(branchSessionId);
    }
  }
}

function findBranchCutIndex(
  entries: readonly StoredEntry[],
  view: readonly UiMessage[],
  messageId: string,
): number | undefined {
  const index = findStoredMessageIndex(entries, messageId);
  return index === -1 ? findUiAnchoredBranchCutIndex(entries, view, messageId) : index + 1;
}

/** The chat view shows more than is stored: such a message stands behind the nearest stored one before it. */
function findUiAnchoredBranchCutIndex(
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

function buildBranchTitle(sourceTitle: string): string {
  const title = singleLine(sourceTitle);
  return title ? `${title}_branch` : 'Branch';
}
