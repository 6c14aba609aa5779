import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { autorun, makeAutoObservable, observable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { parseStoredJson, windowStore } from '../windows/textStores.ts';
import { type ChatInputImage, sanitizeImageAttachmentForSend } from './chatInput.ts';

/** A prompt that waits for the session's task to end. */
export interface ChatQueueItem {
  id: string;
  content: string;
  images?: ChatInputImage[];
  /** Milliseconds since the epoch. */
  createdAt: number;
}

export type ChatQueueState = 'editing' | 'running';

const NO_ITEMS: readonly ChatQueueItem[] = [];
const STORAGE_KEY = 'korvash.chatQueues';

/** The prompt queues of a window, by chat session. A list is replaced at every change, never changed. */
export class ChatQueueStore {
  readonly modeBySession = observable.map<string, boolean>();
  readonly queuesBySession = observable.map<string, readonly ChatQueueItem[]>({}, { deep: false });
  readonly statesBySession = observable.map<string, ChatQueueState>();
  readonly stopAfterCurrentBySession = observable.map<string, boolean>();

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
    this.#keepAcrossReloads();
  }

  isQueueMode(sessionId: string): boolean {
    return this.modeBySession.get(sessionId) ?? false;
  }

  setQueueMode(enabled: boolean, sessionId: string): void {
    this.modeBySession.set(sessionId, enabled);
  }

  getState(sessionId: string): ChatQueueState {
    return this.statesBySession.get(sessionId) ?? 'editing';
  }

  setState(sessionId: string, state: ChatQueueState): void {
    this.statesBySession.set(sessionId, state);
  }

  isRunning(sessionId: string): boolean {
    return this.getState(sessionId) === 'running';
  }

  requestStopAfterCurrent(sessionId: string): void {
    this.stopAfterCurrentBySession.set(sessionId, true);
  }

  clearStopAfterCurrent(sessionId: string): void {
    this.stopAfterCurrentBySession.delete(sessionId);
  }

  startRun(sessionId: string): void {
    this.setState(sessionId, 'running');
    this.clearStopAfterCurrent(sessionId);
  }

  stopRun(sessionId: string): void {
    this.setState(sessionId, 'editing');
    this.clearStopAfterCurrent(sessionId);
  }

  /** Whether the next prompt goes out now that the session is ready; a queue that is at its end stops. */
  shouldDispatchNextOnSessionReady(sessionId: string): boolean {
    if (!this.isRunning(sessionId)) return false;
    const goesOn = !this.stopAfterCurrentBySession.get(sessionId) && this.getQueue(sessionId).length > 0;
    if (!goesOn) this.stopRun(sessionId);
    return goesOn;
  }

  getQueue(sessionId: string): readonly ChatQueueItem[] {
    return this.queuesBySession.get(sessionId) ?? NO_ITEMS;
  }

  addItem(sessionId: string, content: string, images: readonly ChatInputImage[] = []): ChatQueueItem {
    const item: ChatQueueItem = {
      id: crypto.randomUUID(),
      content,
      ...(images.length > 0 && { images: images.map(toQueuedImage) }),
      createdAt: Date.now(),
    };
    this.queuesBySession.set(sessionId, [...this.getQueue(sessionId), item]);
    return item;
  }

  removeItem(sessionId: string, itemId: string): void {
    const others = this.getQueue(sessionId).filter(({ id }) => id !== itemId);
    this.queuesBySession.set(sessionId, others);
  }

  moveItem(sessionId: string, fromIndex: number, toIndex: number): void {
    const items = this.getQueue(sessionId);
    const item = items[fromIndex];
    if (!item || !items[toIndex] || fromIndex === toIndex) return;
    this.queuesBySession.set(sessionId, items.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, item));
  }

  shiftItem(sessionId: string): ChatQueueItem | null {
    const [first, ...rest] = this.getQueue(sessionId);
    if (!first) return null;
    this.queuesBySession.set(sessionId, rest);
    return first;
  }

  unshiftItem(sessionId: string, item: ChatQueueItem): void {
    this.queuesBySession.set(sessionId, [item, ...this.getQueue(sessionId)]);
  }

  clearSession(sessionId: string): void {
    this.modeBySession.delete(sessionId);
    this.queuesBySession.delete(sessionId);
    this.statesBySession.delete(sessionId);
    this.stopAfterCurrentBySession.delete(sessionId);
  }

  /** A page that has crashed or fallen behind is loaded anew, and nobody else holds these prompts. */
  #keepAcrossReloads(): void {
    const kept = asRecord(parseStoredJson(windowStore.get(STORAGE_KEY))) as Record<string, ChatQueueItem[]>;
    for (const [sessionId, items] of Object.entries(kept)) {
      this.queuesBySession.set(sessionId, items);
      this.setQueueMode(true, sessionId);
    }
    autorun(() => {
      const waiting = [...this.queuesBySession].filter(([, items]) => items.length > 0);
      windowStore.set(STORAGE_KEY, JSON.stringify(Object.fromEntries(waiting), withStoredImages));
    });
  }
}

/** A file of the page's own is gone with the page. */
function withStoredImages(key: string, value: unknown): unknown {
  return key === 'images' ? (value as ChatInputImage[]).filter(({ attachmentId }) => attachmentId) : value;
}

function toQueuedImage(image: ChatInputImage): ChatInputImage {
  const { localFile } = image;
  return { ...sanitizeImageAttachmentForSend(image), ...(localFile && { localFile }) };
}
