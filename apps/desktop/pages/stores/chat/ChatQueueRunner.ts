import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { log, orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { ChatQueueItem, ChatQueueStore } from './ChatQueueStore.ts';
import { type ChatInput, type ChatInputImage, isSendableImage } from './chatInput.ts';
import type { UiChatSession } from './UiChatSession.ts';

/** Sends one prompt; true when its task has started. */
export type QueueRunner = (sessionId: string, input: ChatInput) => Promise<boolean>;

/** Sends a session's queued prompts, one for each task that ends. */
export class ChatQueueRunner {
  send?: QueueRunner = undefined;
  readonly #queue: ChatQueueStore;
  readonly #sessionOf: (id: string) => UiChatSession | null;

  constructor(queue: ChatQueueStore, sessionOf: (id: string) => UiChatSession | null) {
    this.#queue = queue;
    this.#sessionOf = sessionOf;
    makeAutoObservable(this, { send: false }, STORE_OPTIONS);
  }

  /** Switched on during a task, the queue goes on when the task ends; switched off, it stops then. */
  setQueueMode(sessionId: string, enabled: boolean): void {
    const queue = this.#queue;
    const isBusy = this.#sessionOf(sessionId)?.isSessionBusy;
    queue.setQueueMode(enabled, sessionId);
    if (isBusy && enabled) queue.startRun(sessionId);
    else if (isBusy && queue.isRunning(sessionId)) queue.requestStopAfterCurrent(sessionId);
    else queue.stopRun(sessionId);
  }

  /** Null when there is nothing to send. */
  addQueueItem(
    sessionId: string,
    content: string,
    images: readonly ChatInputImage[] = [],
  ): ChatQueueItem | null {
    const text = content.trim();
    const sendable = images.filter(isSendableImage);
    return text || sendable.length > 0 ? this.#queue.addItem(sessionId, text, sendable) : null;
  }

  startQueue(sessionId: string): void {
    if (this.#queue.isRunning(sessionId) || this.#queue.getQueue(sessionId).length === 0) return;
    this.#queue.startRun(sessionId);
    log.inBackground('Sending a queued prompt', this.runNextQueueItem(sessionId));
  }

  stopQueue(sessionId: string): void {
    if (sessionId) this.#queue.stopRun(sessionId);
  }

  follow(update: UiUpdateAction): void {
    const { sessionId } = update;
    if (update.type === 'ADD_MESSAGE' && update.message.type === 'error') this.stopQueue(sessionId);
    if (update.type === 'SESSION_READY' && this.#queue.shouldDispatchNextOnSessionReady(sessionId)) {
      log.inBackground('Sending a queued prompt', this.runNextQueueItem(sessionId));
    }
  }

  /** The prompt leaves the queue before the wait, so nothing sends it twice; it comes back unless it was sent. */
  async runNextQueueItem(sessionId: string): Promise<void> {
    const queue = this.#queue;
    const item = queue.isRunning(sessionId) ? queue.shiftItem(sessionId) : null;
    if (!item) return queue.stopRun(sessionId);
    const input = { text: item.content, ...(item.images && { images: item.images }) };
    const sent = await orLogged('Failed to send a queued prompt:', async () => this.send?.(sessionId, input));
    if (sent || !this.#sessionOf(sessionId)) return;
    runInAction(() => {
      queue.unshiftItem(sessionId, item);
      queue.stopRun(sessionId);
    });
  }
}
