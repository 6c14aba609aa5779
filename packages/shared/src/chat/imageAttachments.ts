import type { ImageAttachmentRef } from './agentEvents.ts';

/** An image that a client hands to its host to keep. */
export interface SaveImageAttachmentPayload {
  /** The image in Base64, or as a data URL. */
  dataBase64: string;
  fileName?: string;
  mimeType?: string;
  /** Comes back in the reference and is not stored. */
  previewDataUrl?: string;
}

/** What an attached image is called in transcripts and before a model. */
export function imageName({ fileName, attachmentId }: ImageAttachmentRef): string {
  return fileName || attachmentId || 'image';
}
