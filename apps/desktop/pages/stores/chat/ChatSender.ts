import { runInAction } from 'mobx';
import { log, orLogged } from '../storeLog.ts';
import type { ChatStore } from './ChatStore.ts';
import type { ChatInput } from './chatInput.ts';
import { resolveUserInputPayloadForSend } from './resolveUserInputPayloadForSend.ts';

const BUSY_WARNINGS = {
  normal: 'Session is still busy (backend not confirmed), ignoring message.',
  queue: 'Session is busy, ignoring message.',
};

export interface SendOptions {
  mode?: keyof typeof BUSY_WARNINGS;
}

/** Starts the agent's tasks. */
export class ChatSender {
  readonly #chat: ChatStore;
  readonly #activeProfileId: () => string | undefined;
  readonly #latestTasks = new Map<string, Promise<unknown>>();

  constructor(chat: ChatStore, activeProfileId: () => string | undefined) {
    this.#chat = chat;
    this.#activeProfileId = activeProfileId;
  }

  /** True as soon as the task has been asked for, long before it ends. Without a session id it opens a new chat. */
  readonly sendChatMessage = async (
    sessionId: string | null,
    content: ChatInput,
    { mode = 'normal' }: SendOptions = {},
  ): Promise<boolean> => {
    const id = sessionId || this.#chat.createSession();
    if (this.#refusesAsBusy(id, mode)) return false;
    const payload = await orLogged('Failed to resolve image attachments before send:', () =>
      resolveUserInputPayloadForSend(content),
    );
    // Another send may have got through while the images were stored, and a second task would stop the first.
    if (payload === null || this.#refusesAsBusy(id, mode)) return false;
    this.#chat.getSessionById(id)?.setRunState(true, this.#activeProfileId() || null);
    log.inBackground(
      'Starting a task',
      this.#follow(id, korvash.agent.startTask(id, payload, { startMode: 'normal' })),
    );
    return true;
  };

  #refusesAsBusy(id: string, mode: keyof typeof BUSY_WARNINGS): boolean {
    const isBusy = this.#chat.getSessionById(id)?.isSessionBusy ?? false;
    if (isBusy) log.warn(BUSY_WARNINGS[mode]);
    return isBusy;
  }

  /** The host answers only when the task has ended. One that it refused sends no update that would free the chat. */
  async #follow(id: string, task: Promise<unknown>): Promise<void> {
    this.#latestTasks.set(id, task);
    try {
      await task;
    } catch (error) {
      if (this.#latestTasks.get(id) === task) {
        runInAction(() => {
          this.#chat.getSessionById(id)?.setRunState(false, null);
          this.#chat.stopQueue(id);
        });
      }
      throw error;
    } finally {
      if (this.#latestTasks.get(id) === task) this.#latestTasks.delete(id);
    }
  }
}
