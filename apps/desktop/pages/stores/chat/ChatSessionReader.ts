import type { UiMessage, UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { log } from '../storeLog.ts';
import type { UiChatSession } from './UiChatSession.ts';

/** What the host knows of one session. */
export interface ChatHydrationPayload {
  id: string;
  exists: boolean;
  /** The transcript was read; a session can exist by its title in the history list alone. */
  loaded: boolean;
  title: string | null;
  messages: UiMessage[];
  isBusy: boolean;
  lockedProfileId: string | null;
  /** What the host pushed after it had answered with `messages`. */
  laterUpdates: UiUpdateAction[];
}

type HistoryList = () => Promise<readonly { id: string; title: string }[]>;

/**
 * Reads sessions from the host while their tasks may be streaming. Answers and pushes arrive in the host's order:
 * an update that comes before a transcript is contained in it, and one that comes after it is held back and applied
 * on top. So no streamed text is lost and none appears twice.
 */
export class ChatSessionReader {
  readonly #historyList: HistoryList;
  readonly #underWay = new Set<ChatHydrationPayload>();

  constructor(historyList: HistoryList) {
    this.#historyList = historyList;
  }

  noteUpdate(update: UiUpdateAction): void {
    for (const payload of this.#underWay) {
      if (payload.id === update.sessionId) payload.laterUpdates.push(update);
    }
  }

  /** Reads all sessions at once and hands them to `apply`, with no update in between. */
  async read(ids: readonly string[], apply: (payloads: ChatHydrationPayload[]) => void): Promise<void> {
    // The list grows with the whole history, so it is fetched only for a session that brings no title.
    let history: ReturnType<HistoryList> | undefined;
    const titleInHistory = async (id: string) => {
      history ??= this.#historyList();
      return (await history).find((entry) => entry.id === id)?.title.trim() || null;
    };
    const payloads = await Promise.all(ids.map((id) => this.#resolveHydrationPayload(id, titleInHistory)));
    for (const payload of payloads) this.#underWay.delete(payload);
    apply(payloads);
  }

  async #resolveHydrationPayload(
    id: string,
    titleInHistory: (id: string) => Promise<string | null>,
  ): Promise<ChatHydrationPayload> {
    const messages = await korvash.agent.getUiMessages(id).catch((error: unknown) => {
      log.warn(`Failed to read UI messages for chat session ${id}:`, error);
      return [];
    });
    const payload: ChatHydrationPayload = {
      id,
      exists: false,
      loaded: false,
      title: null,
      messages,
      isBusy: false,
      lockedProfileId: null,
      laterUpdates: [],
    };
    this.#underWay.add(payload);
    const snapshot = await korvash.agent.getSessionSnapshot(id).catch((error: unknown) => {
      log.warn(`Failed to read session snapshot for chat session ${id}:`, error);
      return null;
    });
    payload.loaded = snapshot !== null || messages.length > 0;
    payload.title = snapshot?.title || (await titleInHistory(id));
    payload.exists = payload.loaded || payload.title !== null;
    payload.isBusy = snapshot?.isBusy === true;
    payload.lockedProfileId = snapshot?.lockedProfileId ?? null;
    return payload;
  }
}

/** Puts the host's transcript and run state in the place of the window's. */
export function applyHydrationPayload(session: UiChatSession, payload: ChatHydrationPayload): void {
  session.replaceMessages(payload.messages);
  session.setRunState(payload.isBusy, payload.lockedProfileId);
  if (payload.title) session.title = payload.title;
  for (const update of payload.laterUpdates) session.applyUpdate(update);
}
