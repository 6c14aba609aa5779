import type { ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { type SecretEraser, secretEraser } from '../../redaction/secretEraser.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';

const log = logger('AgentService_v2');

/** Takes values that now lie in the vault out of what is kept of a conversation and of its runs. */
export function forgetSecrets(
  { services: { chatHistoryService, uiHistoryService }, collaborators }: AgentRuntime,
  sessionId: string,
  secrets: ReadonlySet<string>,
): void {
  if (secrets.size === 0) return;
  const eraser = secretEraser(secrets);
  collaborators.agentRunLedger?.rewritePreviews(sessionId, eraser.erasePreview);
  log.attempt('Erasing secrets from the chat', undefined, () =>
    uiHistoryService.rewrite(sessionId, eraser.erase),
  );
  log.attempt('Erasing secrets from the conversation', undefined, () => {
    const session = chatHistoryService.loadSession(sessionId);
    if (!session) return;
    eraseFromSession(session, eraser);
    chatHistoryService.saveSession(session);
  });
  log.attempt('Erasing secrets from the run marker', undefined, () => {
    const marker = chatHistoryService.getRunMarker(sessionId);
    if (!marker) return;
    const inputPreview = eraser.erasePreview(marker.inputPreview);
    chatHistoryService.setRunMarker(sessionId, { ...marker, inputPreview });
  });
  log.attempt('Erasing secrets from the files', undefined, () => chatHistoryService.dropOldVersions());
}

export function eraseFromSession(session: ChatSession, { erase }: SecretEraser): void {
  session.messages = new Map(Array.from(session.messages, ([id, message]) => [id, erase(message)]));
}
