import type { ImageAttachmentRef, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import { readFileAsDataUrl } from '../../shell/state/imageFiles.ts';
import {
  type ChatInput,
  type ChatInputImage,
  isSendableImage,
  sanitizeImageAttachmentForSend,
} from './chatInput.ts';
import { createImagePreviewDataUrl } from './createImagePreviewDataUrl.ts';

/** The input as the agent takes it: its new images are stored on the host and stand as references. */
export async function resolveUserInputPayloadForSend(content: ChatInput): Promise<UserInputPayload> {
  if (typeof content === 'string') return content;
  const images = await storeInputImages(content.images ?? []);
  return { text: content.text, ...(images.length > 0 && { images }) };
}

export async function storeInputImages(images: readonly ChatInputImage[]): Promise<ImageAttachmentRef[]> {
  const stored: ImageAttachmentRef[] = [];
  for (const image of images.filter(isSendableImage)) stored.push(await storeInputImage(image));
  return stored;
}

/** The host's reference to the image. One that is stored already is not stored again. */
export async function storeInputImage(image: ChatInputImage): Promise<ImageAttachmentRef> {
  const { attachmentId, ...fields } = sanitizeImageAttachmentForSend(image);
  return attachmentId ? { attachmentId, ...fields } : storeImage(image.localFile!, fields);
}

async function storeImage(file: File, own: Partial<ImageAttachmentRef>): Promise<ImageAttachmentRef> {
  const dataBase64 = await readFileAsDataUrl(file);
  // An image that the browser cannot draw may still mean something to the model.
  const previewDataUrl = own.previewDataUrl ?? (await createImagePreviewDataUrl(file).catch(() => ''));
  const stored = await korvash.system.saveImageAttachment({
    dataBase64,
    ...sanitizeImageAttachmentForSend({
      fileName: own.fileName ?? file.name,
      mimeType: own.mimeType ?? file.type,
      previewDataUrl,
    }),
  });
  const { fileName, mimeType, sizeBytes } = own;
  return {
    ...stored,
    ...sanitizeImageAttachmentForSend({
      fileName,
      mimeType,
      sizeBytes: sizeBytes || undefined,
      previewDataUrl,
    }),
  };
}
