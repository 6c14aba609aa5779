import { runInAction } from 'mobx';
import { log, orLogged } from '../storeLog.ts';
import type { ChatStore } from './ChatStore.ts';
import type { ChatInput } from './chatInput.ts';
import { resolveUserInputPayloadForSend } from './resolveUserInputPayloadForSend.ts';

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
  readonly sendChatMessage = async (sessionId: string | null, content: ChatInput): Promise<boolean> => {
    const id = sessionId || this.#chat.createSession();
    if (this.#refusesAsBusy(id)) return false;
    const payload = await orLogged('Failed to resolve image attachments before send:', () =>
      resolveUserInputPayloadForSend(content),
    );
    // Another send may have got through while the images were stored, and a second task would stop the first.
    if (payload === null || this.#refusesAsBusy(id)) return false;
    this.#chat.getSessionById(id)?.startRun(this.#activeProfileId() || null);
    log.inBackground(
      'Starting a task',
      this.#follow(id, korvash.agent.startTask(id, payload, { startMode: 'normal' })),
    );
    return true;
  };

  #refusesAsBusy(id: string): boolean {
    const isBusy = this.#chat.getSessionById(id)?.isSessionBusy ?? false;
    if (isBusy) log.warn('Session is still busy (backend not confirmed), ignoring message.');
    return isBusy;
  }

  /** The host answers only when the task has ended. One that it refused sends no update that would free the chat. */
  async #follow(id: string, task: Promise<unknown>): Promise<void> {
    this.#latestTasks.set(id, task);
    try {
      await task;
    } catch (error) {
      if (this.#latestTasks.get(id) === task) {
        runInAction(() => this.#chat.getSessionById(id)?.setRunState(false, null));
      }
      throw error;
    } finally {
      if (this.#latestTasks.get(id) === task) this.#latestTasks.delete(id);
    }
  }
}
