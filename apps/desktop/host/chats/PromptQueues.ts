import type { UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { movePrompt } from '@tovrel/shared/chat/movePrompt.ts';
import type { ChatQueue, QueuedPrompt } from '@tovrel/shared/desktop/chats.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { OpenChats } from './OpenChats.ts';

const log = logger('Main');

/** Starts a task, and settles when that has ended. It fails for one that was not started. */
type TaskStarter = (sessionId: string, input: UserInputPayload) => Promise<void>;

/** Sends the prompts that wait in the open chats, one for each task that ends, whichever window shows the chat. */
export class PromptQueues {
  readonly #chats: OpenChats;
  readonly #startTask: TaskStarter;
  readonly #busyIds = new Set<string>();

  constructor(chats: OpenChats, startTask: TaskStarter) {
    this.#chats = chats;
    this.#startTask = startTask;
  }

  /** One that is switched on during a task goes on when that ends. */
  setMode(sessionId: string, isOn: boolean): void {
    this.#change(sessionId, { isOn, isRunning: isOn && this.#busyIds.has(sessionId) });
  }

  add(sessionId: string, prompt: QueuedPrompt): void {
    this.#change(sessionId, { prompts: [...this.#queueOf(sessionId).prompts, prompt] });
  }

  /** False when the prompt is no longer there. */
  take(sessionId: string, promptId: string): boolean {
    const { prompts } = this.#queueOf(sessionId);
    const others = prompts.filter(({ id }) => id !== promptId);
    if (others.length === prompts.length) return false;
    this.#change(sessionId, { prompts: others });
    return true;
  }

  move(sessionId: string, promptId: string, toIndex: number): void {
    this.#change(sessionId, { prompts: movePrompt(this.#queueOf(sessionId).prompts, promptId, toIndex) });
  }

  start(sessionId: string): void {
    const { isRunning, prompts } = this.#queueOf(sessionId);
    if (isRunning || prompts.length === 0) return;
    this.#change(sessionId, { isRunning: true });
    if (!this.#busyIds.has(sessionId)) this.#sendNext(sessionId);
  }

  stop(sessionId: string): void {
    if (this.#queueOf(sessionId).isRunning) this.#change(sessionId, { isRunning: false });
  }

  follow(update: UiUpdateAction): void {
    const { sessionId } = update;
    if (update.type === 'SESSION_PROFILE_LOCKED') this.#busyIds.add(sessionId);
    if (update.type === 'ADD_MESSAGE' && update.message.type === 'error') this.stop(sessionId);
    if (update.type !== 'SESSION_READY') return;
    this.#busyIds.delete(sessionId);
    const { isRunning, prompts } = this.#queueOf(sessionId);
    if (isRunning && prompts.length > 0) this.#sendNext(sessionId);
    else this.stop(sessionId);
  }

  #sendNext(sessionId: string): void {
    const [prompt, ...others] = this.#queueOf(sessionId).prompts;
    this.#change(sessionId, { prompts: others });
    const input = { text: prompt.content, ...(prompt.images && { images: [...prompt.images] }) };
    // Every client must have heard of the end of one task before it hears of the next.
    const task = Promise.resolve().then(() => this.#startTask(sessionId, input));
    task.catch((error: unknown) => {
      log.error('Failed to send a queued prompt:', error);
      this.#change(sessionId, { prompts: [prompt, ...this.#queueOf(sessionId).prompts], isRunning: false });
    });
  }

  #queueOf(sessionId: string): ChatQueue {
    return this.#chats.get(sessionId).queue;
  }

  #change(sessionId: string, change: Partial<ChatQueue>): void {
    this.#chats.change(sessionId, { queue: { ...this.#queueOf(sessionId), ...change } });
  }
}
