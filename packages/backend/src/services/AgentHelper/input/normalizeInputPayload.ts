/*
 * Narrows a value of unknown shape to a text and a list of image references. A bare string counts
 * as text without images, and a wrong field falls back to an empty value without spoiling the
 * other.
 */
import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../../util/present.ts';

/** Reads a client's input; what does not belong there is left out. */
export function normalizeInputPayload(input: unknown): { text: string; images: ImageAttachmentRef[] } {
  if (typeof input === 'string') return { text: input, images: [] };
  if (!isPlainObject(input)) return { text: '', images: [] };
  const { text, images } = input;
  return {
    text: typeof text === 'string' ? text : '',
    images: Array.isArray(images) ? images.flatMap((image) => sanitizeImageAttachment(image) ?? []) : [],
  };
}

export function sanitizeImageAttachment(raw: unknown): ImageAttachmentRef | undefined {
  if (!isPlainObject(raw)) return undefined;
  const attachmentId = optionalText(raw.attachmentId);
  // The id is the one field an image cannot lack; without it normalizeInputPayload drops the image
  // from its list.
  if (!attachmentId) return undefined;
  const { sizeBytes } = raw;
  // An unknown status is cleared, but the image stays.
  const status: ImageAttachmentRef['status'] =
    raw.status === 'ready' || raw.status === 'missing' ? raw.status : undefined;
  // A size of 0 is kept; -1, NaN and Infinity become undefined.
  return present({
    attachmentId,
    fileName: optionalText(raw.fileName),
    mimeType: optionalText(raw.mimeType),
    sizeBytes:
      typeof sizeBytes === 'number' && Number.isFinite(sizeBytes) && sizeBytes >= 0 ? sizeBytes : undefined,
    sha256: optionalText(raw.sha256),
    previewDataUrl: optionalText(raw.previewDataUrl),
    status,
  });
}
