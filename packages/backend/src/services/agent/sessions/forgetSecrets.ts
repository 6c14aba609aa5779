import type { ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { mapChanged } from '../../../util/mapChanged.ts';
import { type SecretEraser, secretEraser } from '../../redaction/secretEraser.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { getFallbackCompactionHistoryExportService } from '../compaction/fallbackExports.ts';

const log = logger('AgentService_v2');

/**
 * Takes values that now lie in the vault out of what is kept of a conversation, of its runs, and of its branches, which
 * have begun with the same messages.
 */
export function forgetSecrets(runtime: AgentRuntime, sessionId: string, secrets: ReadonlySet<string>): void {
  if (secrets.size === 0) return;
  const { chatHistoryService } = runtime.services;
  const eraser = secretEraser(secrets);
  const kin = log.attempt('Finding the branches of the chat', [sessionId], () =>
    chatHistoryService.listKin(sessionId),
  );
  for (const run of runtime.runs) {
    // It has its conversation in memory, and will store it again.
    if (kin.includes(run.sessionId)) for (const secret of secrets) run.storedSecrets.add(secret);
  }
  for (const id of kin) eraseFromChat(runtime, id, eraser);
  log.attempt('Erasing secrets from the exported chats', undefined, () =>
    runtime.passChatTempExportService.rewriteExports(eraser.erase),
  );
  log.attempt('Erasing secrets from the files', undefined, () => chatHistoryService.dropOldVersions());
}

function eraseFromChat(
  { services: { chatHistoryService, uiHistoryService }, collaborators }: AgentRuntime,
  sessionId: string,
  eraser: SecretEraser,
): void {
  collaborators.agentRunLedger?.rewritePreviews(sessionId, eraser.erasePreview);
  log.attempt('Erasing secrets from the chat', undefined, () =>
    uiHistoryService.rewrite(sessionId, eraser.erase),
  );
  log.attempt('Erasing secrets from the conversation', undefined, () => {
    const session = chatHistoryService.loadSession(sessionId);
    if (!session) return;
    if (eraseFromSession(session, eraser)) chatHistoryService.saveSession(session);
    const title = eraser.erase(session.title);
    if (title !== session.title) chatHistoryService.renameSession(sessionId, title);
  });
  log.attempt('Erasing secrets from the run marker', undefined, () => {
    const marker = chatHistoryService.getRunMarker(sessionId);
    if (!marker) return;
    const inputPreview = eraser.erasePreview(marker.inputPreview);
    chatHistoryService.setRunMarker(sessionId, { ...marker, inputPreview });
  });
  log.attempt('Erasing secrets from the summaries', undefined, () =>
    getFallbackCompactionHistoryExportService(chatHistoryService).rewriteExports(eraser.erase, sessionId),
  );
}

/** Answers whether there was anything to erase. */
export function eraseFromSession(session: ChatSession, { erase }: SecretEraser): boolean {
  const messages = [...session.messages.values()];
  const erased = mapChanged(messages, erase);
  if (erased === messages) return false;
  session.messages = new Map(Array.from(session.messages.keys(), (id, index) => [id, erased[index]!]));
  return true;
}
