import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';

/** What an attached image is called in transcripts and before a model. */
export function imageName({ fileName, attachmentId }: ImageAttachmentRef): string {
  return fileName || attachmentId || 'image';
}
