import { NEW_CHAT_TITLE, titleAfterCut, titleAfterInput } from '@tovrel/shared/chat/chatTitles.ts';
import type {
  ChatOutline,
  TranscriptPart,
  UiMessage,
  UiMessageMetadata,
  UiUpdateAction,
} from '@tovrel/shared/chat/chatView.ts';
import { normalizeCompactionBoundaryMarkers } from '@tovrel/shared/chat/compactionBoundaries.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { MessageTable } from './MessageTable.ts';

type Insertion = Extract<UiUpdateAction, { type: 'INSERT_MESSAGE' }>;

/** What a screen reader reads out by itself, beside the agent's questions. */
const SPOKEN = new Set<UiMessage['type']>(['text', 'alert', 'error']);

/** What the model says, which it may interrupt for a long thought. */
const MODEL_WORDS = new Set<UiMessage['type']>(['text', 'reasoning']);

/** One chat as this window holds it. Views keep the record, so it changes in place for as long as it is open. */
export class UiChatSession {
  readonly id: string;
  title: string;
  /** Each message is observable itself: streamed text redraws the one message and nothing else. */
  readonly messagesById = new MessageTable();
  /** Of the held messages, which are the transcript's last ones once it has been read. */
  messageIds: readonly string[] = [];
  /** How many messages only the host has. */
  earlierCount = 0;
  /** Whether the end of the transcript is here; what stands before it may still follow. */
  isRead: boolean;
  /** When something was last said, in milliseconds since the epoch. */
  updatedAt = 0;
  /** Rises with every change of the transcript but streamed text and output. */
  renderListVersion = 0;
  /** The agent works; it may then need a moment more until it takes the next message. */
  isThinking = false;
  isSessionBusy = false;
  lockedProfileId: string | null = null;
  /** The host no longer has it. */
  isDeleted = false;
  /** The newest answer or failure that has come since the chat was opened, once it is complete. */
  lastSaidId: string | null = null;
  /** When this window last heard of the run. */
  #heardAtMs = 0;

  /** A chat without an id is a new one, of which nobody else knows. */
  constructor(id?: string, title = NEW_CHAT_TITLE) {
    this.id = id ?? crypto.randomUUID();
    this.title = title;
    this.isRead = id === undefined;
    makeAutoObservable(this, { id: false, messagesById: false }, STORE_OPTIONS);
  }

  /** The transcript in its order. */
  get messages(): UiMessage[] {
    return this.messageIds.map((id) => this.messagesById.get(id)!);
  }

  get messagesCount(): number {
    return this.earlierCount + this.messageIds.length;
  }

  get latestTokenCount(): UiMessageMetadata | undefined {
    const id = this.messageIds.findLast((id) => this.messagesById.peek(id)?.type === 'tokens_count');
    return id === undefined ? undefined : this.messagesById.get(id)?.metadata;
  }

  /** A question of the agent stands in the transcript until it is answered. */
  get waitsForUser(): boolean {
    return this.messageIds.some((id) => this.messagesById.peek(id)?.type === 'ask');
  }

  /** The agent is at work, and no step of it is: the next word is the model's. */
  get waitsForModel(): boolean {
    void this.renderListVersion;
    const last = this.#peekAll().findLast(({ type }) => type !== 'tokens_count');
    const isStepRunning = last?.streaming === true && !MODEL_WORDS.has(last.type);
    return this.isThinking && !isStepRunning && last?.type !== 'ask';
  }

  /** How long nothing has been heard of the run, also when this window was opened meanwhile. */
  measureSilenceMs(): number {
    const newest = this.messageIds.length > 0 ? this.messagesById.peek(this.messageIds.at(-1)!) : undefined;
    return Date.now() - Math.max(this.#heardAtMs, newest?.timestamp ?? 0);
  }

  takeOutline({ title, updatedAt, isBusy, lockedProfileId, messagesCount, questions }: ChatOutline): void {
    this.title = title;
    this.updatedAt = updatedAt;
    this.setRunState(isBusy, lockedProfileId);
    if (!this.isRead) this.#holdEnd({ messages: questions, earlierCount: messagesCount - questions.length });
  }

  setRead(): void {
    this.isRead = true;
  }

  /** Takes what was read from before the given message, or the end of the transcript when that was asked for. */
  takePart(part: TranscriptPart, beforeId: string | null): void {
    this.setRead();
    if (beforeId === null) this.#holdEnd(part);
    // Else that message has gone meanwhile, and what stands before the next one is still to be read.
    else if (beforeId === this.messageIds[0])
      this.#holdEnd({ ...part, messages: [...part.messages, ...this.#peekAll()] });
  }

  applyUpdate(update: UiUpdateAction): void {
    this.#heardAtMs = Date.now();
    switch (update.type) {
      case 'ADD_MESSAGE':
        this.putMessage(update.message);
        this.#noteSaid(update.message.id);
        break;
      case 'INSERT_MESSAGE':
        this.#insert(update);
        break;
      case 'REMOVE_MESSAGE':
        this.removeMessage(update.messageId);
        break;
      case 'APPEND_CONTENT': {
        const message = this.messagesById.get(update.messageId);
        if (message) message.content += update.content;
        break;
      }
      case 'APPEND_OUTPUT': {
        const message = this.messagesById.get(update.messageId);
        if (!message) break;
        const output = (message.metadata?.output ?? '') + update.outputDelta;
        message.metadata = { ...message.metadata, output };
        break;
      }
      case 'UPDATE_MESSAGE':
        this.updateMessage(update.messageId, update.patch);
        if (update.patch.streaming === false) this.#noteSaid(update.messageId);
        break;
      case 'DONE':
        this.isThinking = false;
        break;
      case 'SESSION_PROFILE_LOCKED':
        this.setRunState(true, update.lockedProfileId);
        break;
      case 'SESSION_READY':
        this.setRunState(false, null);
        break;
      case 'ROLLBACK':
        this.#cutAt(update.messageId);
        this.setRunState(false, null);
        break;
    }
  }

  /** A message has been sent: from now on the model is waited for. */
  startRun(lockedProfileId: string | null): void {
    this.#heardAtMs = Date.now();
    this.setRunState(true, lockedProfileId);
  }

  setRunState(isRunning: boolean, lockedProfileId: string | null): void {
    this.isThinking = isRunning;
    this.isSessionBusy = isRunning;
    this.lockedProfileId = lockedProfileId;
  }

  /** Appends the message; one that is held already takes the new fields where it stands. */
  putMessage(message: UiMessage): void {
    if (!message.id) return;
    const isNew = !this.messagesById.peek(message.id);
    this.messagesById.put(message);
    if (!isNew) return;
    this.updatedAt = message.timestamp;
    if (message.role === 'user') this.title = titleAfterInput(this.title, this.#peekAll(), message.content);
    this.messageIds = [...this.messageIds, message.id];
    this.renderListVersion++;
  }

  updateMessage(id: string, patch: Partial<Omit<UiMessage, 'id'>>): void {
    const message = this.messagesById.get(id);
    if (!message) return;
    Object.assign(message, patch);
    this.renderListVersion++;
  }

  removeMessage(id: string): void {
    this.messagesById.delete(id);
    this.messageIds = this.messageIds.filter((other) => other !== id);
    this.renderListVersion++;
  }

  replaceMessages(messages: readonly UiMessage[]): void {
    this.messagesById.replaceAll(messages);
    this.messageIds = Array.from(this.messagesById.keys());
    this.renderListVersion++;
  }

  #holdEnd({ messages, earlierCount }: TranscriptPart): void {
    this.earlierCount = earlierCount;
    this.replaceMessages(messages);
  }

  /** Removes the first message with this backend id and all after it. */
  #cutAt(backendMessageId: string): void {
    const held = this.#peekAll();
    const index = held.findIndex((message) => message.backendMessageId === backendMessageId);
    if (index >= 0) {
      this.title = titleAfterCut(this.title, held, index);
      this.replaceMessages(normalizeCompactionBoundaryMarkers(held.slice(0, index)));
    } else if (this.earlierCount > 0) {
      // It stands before all that is held.
      this.replaceMessages([]);
    }
  }

  #noteSaid(id: string): void {
    const message = this.messagesById.peek(id);
    if (message && message.role !== 'user' && !message.streaming && SPOKEN.has(message.type)) {
      this.lastSaidId = id;
    }
  }

  #insert({ message, anchorMessageId, anchorBackendMessageId, placement }: Insertion): void {
    const held = this.#peekAll();
    let anchor = this.messageIds.indexOf(anchorMessageId);
    if (anchor === -1 && anchorBackendMessageId) {
      anchor = held.findIndex(({ backendMessageId }) => backendMessageId === anchorBackendMessageId);
    }
    if (!message.id || anchor === -1) return;
    const position = placement === 'after' ? anchor + 1 : anchor;
    const isOther = ({ id }: UiMessage) => id !== message.id;
    const order = [
      ...held.slice(0, position).filter(isOther),
      message,
      ...held.slice(position).filter(isOther),
    ];
    this.replaceMessages(normalizeCompactionBoundaryMarkers(order));
  }

  #peekAll(): UiMessage[] {
    return this.messageIds.map((id) => this.messagesById.peek(id)!);
  }
}
