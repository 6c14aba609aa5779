import type { ImageAttachmentRef, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { SaveImageAttachmentPayload } from '@tovrel/shared/chat/imageAttachments.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../../util/present.ts';
import { sanitizeImageAttachment } from '../../AgentHelper/input/normalizeInputPayload.ts';
import type { StartTaskOptions } from '../GatewayService.ts';
import { badRequest, type RequestParameters } from './requestParameters.ts';

/** What the user typed, with the images that go with it. */
export function readStartTaskInput({ userInput, userText }: RequestParameters): UserInputPayload {
  if (typeof userInput === 'string') return userInput;
  if (isPlainObject(userInput)) {
    const images = readInputImages(userInput.images);
    const text = typeof userInput.text === 'string' ? userInput.text : '';
    return images.length > 0 ? { text, images } : { text };
  }
  // Older clients send the text under this name.
  if (typeof userText === 'string') return userText;
  throw badRequest('Missing user input payload.');
}

export function readStartTaskOptions(raw: unknown): StartTaskOptions | undefined {
  if (!raw) return undefined;
  if (!isPlainObject(raw)) throw badRequest('Invalid start task options.');
  const startMode = raw.startMode || 'normal';
  if (startMode !== 'normal' && startMode !== 'inserted') {
    throw badRequest('options.startMode must be "normal" or "inserted".');
  }
  return { startMode };
}

function readInputImages(raw: unknown): ImageAttachmentRef[] {
  if (!raw) return [];
  if (!Array.isArray(raw)) throw badRequest('images must be an array.');
  return raw.map((entry: unknown, index) => {
    if (!isPlainObject(entry)) throw badRequest(`images[${index}] must be an object.`);
    const image = sanitizeImageAttachment(entry);
    if (!image) throw badRequest(`images[${index}] requires attachmentId.`);
    return image;
  });
}

export function readSaveImageAttachmentPayload(raw: unknown): SaveImageAttachmentPayload {
  if (!isPlainObject(raw)) throw badRequest('payload must be an object.');
  const dataBase64 = optionalText(raw.dataBase64);
  if (!dataBase64) throw badRequest('payload.dataBase64 is required.');
  return present({
    dataBase64,
    fileName: optionalText(raw.fileName),
    mimeType: optionalText(raw.mimeType),
    previewDataUrl: optionalText(raw.previewDataUrl),
  });
}
