import {
  type ChatInputImage,
  isSendableImage,
  sanitizeImageAttachmentForSend,
} from '../../stores/chat/chatInput.ts';

export interface ChatComposerImage extends ChatInputImage {
  /** Its key in the composer's list. */
  id: string;
}

/** What the composer holds: its text, trimmed and with a token for each tag, and its images. */
export interface ChatComposerDraft {
  text: string;
  images: readonly ChatInputImage[];
}

export interface RichInputHandle {
  focus(): void;
  getDraft(): ChatComposerDraft;
  setDraft(draft: ChatComposerDraft): void;
  /** Puts a draft that comes back from the transcript in front of what has been typed since. */
  prependDraft(draft: ChatComposerDraft): void;
  /** At the caret, as if it were pasted. */
  insertText(text: string): void;
  clear(): void;
}

export function hasContent(draft: ChatComposerDraft | undefined): draft is ChatComposerDraft {
  return draft !== undefined && (draft.text.trim() !== '' || draft.images.length > 0);
}

/** The images that can be sent, without what only the composer needs. */
export function normalizeInputImages(images: readonly ChatInputImage[]): ChatInputImage[] {
  return images.filter(isSendableImage).map((image) => ({
    ...sanitizeImageAttachmentForSend(image),
    ...(image.localFile && { localFile: image.localFile }),
  }));
}
