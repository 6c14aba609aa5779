import { setImmediate } from 'node:timers/promises';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { getFallbackCompactionHistoryExportService } from '../compaction/fallbackExports.ts';

const log = logger('AgentService_v2');

/**
 * Deletes conversations with all that is kept of them. Each goes by itself, so that terminals need not wait until hundreds
 * are gone.
 */
export async function deleteSessions(runtime: AgentRuntime, sessionIds: readonly string[]): Promise<void> {
  const { chatHistoryService, uiHistoryService } = runtime.services;
  const { agentRunLedger, compoundingStore } = runtime.collaborators;
  const exports = getFallbackCompactionHistoryExportService(chatHistoryService);
  const images = new Map<string, number>();
  for (const id of sessionIds) {
    for (const [image, usedAt] of uiHistoryService.listImages(id)) {
      images.set(image, Math.max(usedAt, images.get(image) ?? 0));
    }
    exports.deleteExportsForSession(id);
    log.attempt('Deleting what other chats were given of it', undefined, () =>
      runtime.passChatTempExportService.deleteExportsForSession(id),
    );
    chatHistoryService.deleteSessions([id]);
    uiHistoryService.deleteSessions([id]);
    agentRunLedger?.forgetRequests(id);
    compoundingStore?.forgetSession(id);
    await setImmediate();
  }
  agentRunLedger?.dropOldVersions();
  compoundingStore?.dropOldVersions();
  log.inBackground('Deleting the images of deleted chats', deleteImages(runtime, images));
  log.inBackground('Giving the room of deleted chats back', chatHistoryService.shrink());
}

/** Of the images, those that no other chat shows. */
async function deleteImages({ services }: AgentRuntime, images: Map<string, number>): Promise<void> {
  for (const { id } of services.uiHistoryService.getAllSessionSummaries()) {
    if (images.size === 0) return;
    for (const [image] of services.uiHistoryService.listImages(id)) images.delete(image);
    await setImmediate();
  }
  await services.imageAttachmentService?.deleteImages?.(images);
}
