import { logger } from '@tovrel/shared/util/logger.ts';
import { secretEraser } from '../../redaction/secretEraser.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';

const log = logger('AgentService_v2');

/** Takes values that now lie in the vault out of what is kept of a conversation and of its runs. */
export function forgetSecrets(
  { services: { chatHistoryService, uiHistoryService }, collaborators }: AgentRuntime,
  sessionId: string,
  secrets: ReadonlySet<string>,
): void {
  if (secrets.size === 0) return;
  const { erase, erasePreview } = secretEraser(secrets);
  collaborators.agentRunLedger?.rewritePreviews(sessionId, erasePreview);
  log.attempt('Erasing secrets from the chat', undefined, () => uiHistoryService.rewrite(sessionId, erase));
  log.attempt('Erasing secrets from the conversation', undefined, () => {
    const session = chatHistoryService.loadSession(sessionId);
    if (!session) return;
    session.messages = new Map(Array.from(session.messages, ([id, message]) => [id, erase(message)]));
    chatHistoryService.saveSession(session);
  });
  log.attempt('Erasing secrets from the files', undefined, () => chatHistoryService.dropOldVersions());
}
