import type { ImageAttachmentRef } from '../chat/agentEvents.ts';

/** What stands in a chat's composer. */
export interface ChatDraft {
  /** With a token for each mention. */
  text: string;
  images: readonly ImageAttachmentRef[];
}

/** A prompt that waits for the chat's task to end. */
export interface QueuedPrompt {
  id: string;
  content: string;
  images?: readonly ImageAttachmentRef[];
  /** Milliseconds since the epoch. */
  createdAt: number;
}

export interface ChatQueue {
  /** What is sent from the composer joins the queue. */
  isOn: boolean;
  /** One prompt goes out for each task that ends. */
  isRunning: boolean;
  prompts: readonly QueuedPrompt[];
}

export const EMPTY_QUEUE: ChatQueue = { isOn: false, isRunning: false, prompts: [] };

/** What belongs to a chat that is open in some window, and is there wherever the chat is shown. */
export interface OpenChat {
  draft: ChatDraft;
  queue: ChatQueue;
}

export interface ChatRequests {
  /** By session id. */
  'chats:list'(): Record<string, OpenChat>;
  /** All chats that the window shows from now on. One that it no longer shows may have gone to another window. */
  'chats:show'(sessionIds: readonly string[]): void;
  /** The user has closed the chat: its draft and its queue go too, unless another window shows it. */
  'chats:close'(sessionId: string): void;
  'chats:setDraft'(sessionId: string, draft: ChatDraft): void;
  /** Switched on during a task, the queue goes on when the task ends; switched off, it stops then. */
  'chats:setQueueMode'(sessionId: string, isOn: boolean): void;
  'chats:addPrompt'(sessionId: string, prompt: QueuedPrompt): void;
  /** False when it has been sent meanwhile. */
  'chats:takePrompt'(sessionId: string, promptId: string): boolean;
  'chats:movePrompt'(sessionId: string, promptId: string, toIndex: number): void;
  'chats:startQueue'(sessionId: string): void;
  'chats:stopQueue'(sessionId: string): void;
}

export interface ChatPushes {
  /** Every window hears of a queue; of a draft, those in which it was not typed. */
  'chats:changed': { sessionId: string } & Partial<OpenChat>;
  'chats:closed': { sessionId: string };
}

export const CHAT_GROUPS = {
  chats: {
    list: 'chats:list',
    show: 'chats:show',
    close: 'chats:close',
    setDraft: 'chats:setDraft',
    setQueueMode: 'chats:setQueueMode',
    addPrompt: 'chats:addPrompt',
    takePrompt: 'chats:takePrompt',
    movePrompt: 'chats:movePrompt',
    startQueue: 'chats:startQueue',
    stopQueue: 'chats:stopQueue',
    onChanged: 'chats:changed',
    onClosed: 'chats:closed',
  },
} as const;
