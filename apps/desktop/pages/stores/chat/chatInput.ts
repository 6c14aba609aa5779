import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';

/** An image of a chat input: one that the host has stored has an `attachmentId`, a new one a `localFile`. */
export interface ChatInputImage extends Partial<ImageAttachmentRef> {
  localFile?: File;
}

export type ChatInput = string | { text: string; images?: readonly ChatInputImage[] };

/** The reference fields that carry a value, and nothing else of the image. */
export function sanitizeImageAttachmentForSend(image: ChatInputImage): Partial<ImageAttachmentRef> {
  const reference: Partial<ImageAttachmentRef> = {};
  for (const field of ['attachmentId', 'fileName', 'mimeType', 'sha256', 'previewDataUrl'] as const) {
    const text = image[field]?.trim();
    if (text) reference[field] = text;
  }
  if (Number.isFinite(image.sizeBytes)) reference.sizeBytes = image.sizeBytes;
  if (image.status === 'ready' || image.status === 'missing') reference.status = image.status;
  return reference;
}

export function isSendableImage(image: ChatInputImage): boolean {
  return Boolean(image.attachmentId?.trim() || image.localFile);
}
