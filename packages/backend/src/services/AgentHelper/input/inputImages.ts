import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';
import { imageName } from '@tovrel/shared/chat/imageAttachments.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { detectFileKind, detectImageMime, isImageFile, readImageFile } from '../../../util/disk/fileKinds.ts';

const log = logger('InputParseHelper');

/** Larger images are named in the transcript and not sent to the model. */
const MAX_MODEL_IMAGE_BYTES = 8 * 1024 * 1024;

export interface ModelImage {
  mimeType: string;
  dataUrl: string;
}

export interface InputImageStore {
  /** Nothing when the reference names no image; no bytes when its file is gone. */
  loadImageBytes(
    ref: ImageAttachmentRef,
  ): Promise<{ attachment: ImageAttachmentRef; bytes: Uint8Array } | null | undefined>;
  /** Deletes images, given with the time of their last use, that nobody has stored again since. */
  deleteImages?(lastUses: ReadonlyMap<string, number>): Promise<void>;
}

export interface ImageInputOptions {
  modelSupportsImage?: boolean;
  /** All when absent. */
  maxImageAttachments?: number;
  /** Without it no image is considered. */
  imageAttachmentService?: InputImageStore;
}

interface PreparedImages {
  /** For the transcript, those whose file is gone included. */
  inputImages: ImageAttachmentRef[];
  modelImages: ModelImage[];
}

export async function prepareImagesForInput(
  images: readonly ImageAttachmentRef[],
  { modelSupportsImage = false, maxImageAttachments, imageAttachmentService }: ImageInputOptions,
): Promise<PreparedImages> {
  const prepared: PreparedImages = { inputImages: [], modelImages: [] };
  // One after another: each may be large.
  for (const image of images.slice(0, maxImageAttachments)) {
    const loaded = await imageAttachmentService?.loadImageBytes(image);
    if (!loaded) continue;
    const { attachment, bytes } = loaded;
    if (attachment.status === 'missing') {
      prepared.inputImages.push(attachment);
      continue;
    }
    const fileName = imageName(attachment);
    if (detectFileKind(fileName, bytes) !== 'image') continue;
    const mimeType = attachment.mimeType || detectImageMime(bytes, fileName);
    prepared.inputImages.push({
      ...attachment,
      fileName,
      mimeType,
      sizeBytes: bytes.length,
      status: 'ready',
    });
    // What is an image only by its name would have the provider refuse every later request of the conversation.
    if (!modelSupportsImage || !isImageFile(bytes)) continue;
    if (bytes.length > MAX_MODEL_IMAGE_BYTES) {
      log.warn(
        `Skipped oversized image attachment (> ${MAX_MODEL_IMAGE_BYTES} bytes): ${attachment.attachmentId}`,
      );
      continue;
    }
    const content = readImageFile({ bytes, filePath: fileName });
    const dataUrl = `data:${content.mimeType};base64,${content.base64}`;
    prepared.modelImages.push({ mimeType, dataUrl });
  }
  return prepared;
}
