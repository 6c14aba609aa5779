import { movePrompt } from '@tovrel/shared/chat/movePrompt.ts';
import {
  type ChatPushes,
  type ChatQueue,
  EMPTY_QUEUE,
  type OpenChat,
  type QueuedPrompt,
} from '@tovrel/shared/desktop/chats.ts';
import { makeAutoObservable, observable } from 'mobx';
import { log, orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { type ChatInputImage, isSendableImage, sanitizeImageAttachmentForSend } from './chatInput.ts';
import { storeInputImage, storeInputImages } from './resolveUserInputPayloadForSend.ts';

/** What stands in a chat's composer: its text as it was typed, with a token for each tag, and its images. */
export interface ComposerDraft {
  text: string;
  images: readonly ChatInputImage[];
}

/** The same with a key for each image. */
export interface ShownDraft extends ComposerDraft {
  images: readonly ComposerImage[];
}

export interface ComposerImage extends ChatInputImage {
  id: string;
}

const NO_DRAFT: ShownDraft = { text: '', images: [] };
/** While somebody types, the host hears of it this often. */
const REPORT_INTERVAL_MS = 200;

export function hasContent({ text, images }: ComposerDraft): boolean {
  return text.trim() !== '' || images.length > 0;
}

/**
 * The window's copy of what belongs to the open chats: their drafts and their queues. The host holds it and sends the
 * queued prompts, so a chat that moves to another window, or comes back after a start, has all of it there.
 */
export class ChatBelongings {
  readonly #drafts = observable.map<string, ShownDraft>({}, { deep: false });
  readonly #queues = observable.map<string, ChatQueue>({}, { deep: false });
  readonly #unreportedIds = new Set<string>();
  #reportTimer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  /** Whether some window has the chat open. */
  isOpen(sessionId: string): boolean {
    return this.#queues.has(sessionId);
  }

  /** Whether anything would be lost with the chat's tab. */
  hasUnsentText(sessionId: string): boolean {
    return hasContent(this.draftOf(sessionId)) || this.queueOf(sessionId).prompts.length > 0;
  }

  install(chats: Record<string, OpenChat>): void {
    for (const [sessionId, chat] of Object.entries(chats)) this.follow({ sessionId, ...chat });
  }

  follow({ sessionId, draft, queue }: ChatPushes['chats:changed']): void {
    // What has just been typed here is newer.
    if (draft && !this.#unreportedIds.has(sessionId))
      this.#drafts.set(sessionId, { text: draft.text, images: withKeys(draft.images) });
    this.#queues.set(sessionId, queue ?? this.queueOf(sessionId));
  }

  forget(sessionId: string): void {
    this.#drafts.delete(sessionId);
    this.#queues.delete(sessionId);
    this.#unreportedIds.delete(sessionId);
  }

  draftOf(sessionId: string): ShownDraft {
    return this.#drafts.get(sessionId) ?? NO_DRAFT;
  }

  setDraft(sessionId: string, { text, images }: ComposerDraft): void {
    this.#drafts.set(sessionId, { text, images: withKeys(images) });
    this.#unreportedIds.add(sessionId);
    this.#reportTimer ??= setTimeout(this.reportDrafts, REPORT_INTERVAL_MS);
  }

  /** Puts a draft that comes back from the transcript in front of what has been typed since. */
  prependDraft(sessionId: string, { text, images }: ComposerDraft): void {
    const later = this.draftOf(sessionId);
    this.setDraft(sessionId, {
      text: [text, later.text].filter(Boolean).join('\n'),
      images: [...images, ...later.images],
    });
  }

  /** They show at once. A file of the page's own would be gone with the page, so the host stores it meanwhile. */
  async attachImages(sessionId: string, images: readonly ChatInputImage[]): Promise<void> {
    const attached = withKeys(images);
    const { text, images: earlier } = this.draftOf(sessionId);
    this.setDraft(sessionId, { text, images: [...earlier, ...attached] });
    for (const image of attached) {
      const stored = await orLogged('Failed to store an image:', () => storeInputImage(image));
      const draft = this.draftOf(sessionId);
      if (!stored || !draft.images.some(({ id }) => id === image.id)) continue;
      const replaced = draft.images.map((held) => (held.id === image.id ? { ...stored, id: held.id } : held));
      this.setDraft(sessionId, { text: draft.text, images: replaced });
    }
  }

  /** Tells the host of the latest keys at once, for a composer or a page that goes away. */
  reportDrafts(): void {
    clearTimeout(this.#reportTimer);
    this.#reportTimer = undefined;
    for (const id of this.#unreportedIds) {
      const { text, images } = this.draftOf(id);
      const stored = images.flatMap((image) => {
        const { attachmentId, ...fields } = sanitizeImageAttachmentForSend(image);
        return attachmentId ? [{ attachmentId, ...fields }] : [];
      });
      log.inBackground('Storing a draft', korvash.chats.setDraft(id, { text, images: stored }));
    }
    this.#unreportedIds.clear();
  }

  queueOf(sessionId: string): ChatQueue {
    return this.#queues.get(sessionId) ?? EMPTY_QUEUE;
  }

  setQueueMode(sessionId: string, isOn: boolean): void {
    log.inBackground('Switching a queue', korvash.chats.setQueueMode(sessionId, isOn));
  }

  async addPrompt(sessionId: string, { text, images }: ComposerDraft): Promise<void> {
    const stored = await storeInputImages(images);
    await korvash.chats.addPrompt(sessionId, {
      id: crypto.randomUUID(),
      content: text,
      ...(stored.length > 0 && { images: stored }),
      createdAt: Date.now(),
    });
  }

  /** Moves the prompt from the queue into the composer, unless it has been sent meanwhile. */
  async editPrompt(sessionId: string, { id, content, images = [] }: QueuedPrompt): Promise<void> {
    if (await korvash.chats.takePrompt(sessionId, id)) this.setDraft(sessionId, { text: content, images });
  }

  /** Shown at once: a card that was dropped must not jump back. */
  movePrompt(sessionId: string, promptId: string, toIndex: number): void {
    const queue = this.queueOf(sessionId);
    this.#queues.set(sessionId, { ...queue, prompts: movePrompt(queue.prompts, promptId, toIndex) });
    log.inBackground('Moving a queued prompt', korvash.chats.movePrompt(sessionId, promptId, toIndex));
  }

  startQueue(sessionId: string): void {
    log.inBackground('Starting a queue', korvash.chats.startQueue(sessionId));
  }

  stopQueue(sessionId: string): void {
    log.inBackground('Stopping a queue', korvash.chats.stopQueue(sessionId));
  }
}

/** The images that can be sent, without what only the sender's transcript needs. */
function withKeys(images: readonly (ChatInputImage & { id?: string })[]): ComposerImage[] {
  return images.filter(isSendableImage).map((image) => ({
    ...sanitizeImageAttachmentForSend(image),
    ...(image.localFile && { localFile: image.localFile }),
    id: image.id ?? crypto.randomUUID(),
  }));
}
