/*
 * Makes a new session out of the start of an existing one, in both the stored history and the chat
 * view. The message is first located in the stored entries or, failing that, by way of the view;
 * the messages before the cut are then prepared, their compaction exports rewritten for the new
 * session, and the result saved. The view is branched last, and its result decides whether the new
 * session stays.
 */
import type { BranchResult, ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { singleLine } from '../../../util/text/singleLine.ts';
import {
  getFallbackCompactionHistoryExportService,
  rewriteFallbackCompactionExportsForBranch,
} from '../compaction/fallbackExports.ts';
import {
  findStoredMessageIndex,
  findUiAnchoredBranchCutIndex,
  type Histories,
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
  // Without a view the search still works on the stored entries alone.
  const cutIndex = findBranchCutIndex(entries, view?.messages ?? [], messageId);
  if (cutIndex === undefined) return { ok: false, reason: 'Branch target message not found.' };

  // The title in the view comes first; one that is blank there gives way to the stored title.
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
    // `result` is still undefined when a step above threw, so this covers both exceptions and a
    // refusal by the view. All three stores are cleared, because the failure may have come after
    // the export files or the session were written.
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
  // The cut is exclusive: a message found at index 2 gives 3, which keeps entries 0 to 2.
  return index === -1 ? findUiAnchoredBranchCutIndex(entries, view, messageId) : index + 1;
}

/**
 * "Plan" becomes "Plan_branch"; a title that is empty as a single line becomes "Branch".
 */
function buildBranchTitle(sourceTitle: string): string {
  const title = singleLine(sourceTitle);
  return title ? `${title}_branch` : 'Branch';
}
