import { NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import type { ChatOutline, UiMessage, UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { makeAutoObservable, runInAction } from 'mobx';
import { distinctIds } from '../distinctIds.ts';
import { log, loggingFailure, orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { ChatBelongings } from './ChatBelongings.ts';
import { UiChatSession } from './UiChatSession.ts';

/** These can concern what stands before all that the window holds, where only the host knows its way. */
const REORDERINGS = new Set<UiUpdateAction['type']>(['INSERT_MESSAGE', 'REMOVE_MESSAGE', 'ROLLBACK']);

/**
 * The chats that a window holds: of each what its tab tells, and the transcript of those that it has shown. The last one to
 * be closed here makes room for a new one.
 */
export class ChatStore {
  sessions: readonly UiChatSession[] = [];
  /** Until this is set, chat panels keep the tabs that the stored layout gives them. */
  sessionInventoryHydrated = false;
  activeSessionId: string | null = null;
  readonly belongings = new ChatBelongings();
  /** Those that were closed here while their agent was at work. */
  closedAtWork: readonly UiChatSession[] = [];
  readonly #readings = new WeakMap<UiChatSession, Promise<void>>();
  #sessionsChangedListener?: (sessionIds: string[]) => void;

  constructor() {
    makeAutoObservable(this, {}, STORE_OPTIONS);
    this.createSession();
  }

  setSessionsChangedListener(listener: (sessionIds: string[]) => void): void {
    this.#sessionsChangedListener = listener;
  }

  get activeSession(): UiChatSession | null {
    return this.getSessionById(this.activeSessionId);
  }

  get activeSessionLatestTokens(): number {
    return this.getLatestTokens(this.activeSessionId);
  }

  get activeSessionLatestMaxTokens(): number {
    return this.getLatestMaxTokens(this.activeSessionId);
  }

  getSessionById(id: string | null | undefined): UiChatSession | null {
    return this.sessions.find((session) => session.id === id) ?? null;
  }

  /** The closed chats whose agent goes on, without a tab in any window. */
  get untended(): UiChatSession[] {
    const isUntended = ({ id, isSessionBusy }: UiChatSession) =>
      isSessionBusy && !this.getSessionById(id) && !this.belongings.isOpen(id);
    return this.closedAtWork.filter(isUntended);
  }

  /** As far as this window knows: of chats that it has never held, it does not. */
  isAtWork(id: string): boolean {
    return [...this.sessions, ...this.untended].some((session) => session.id === id && session.isSessionBusy);
  }

  getLatestTokens(sessionId: string | null): number {
    return this.getSessionById(sessionId)?.latestTokenCount?.totalTokens ?? 0;
  }

  getLatestMaxTokens(sessionId: string | null): number {
    return this.getSessionById(sessionId)?.latestTokenCount?.maxTokens ?? 0;
  }

  createSession(title = NEW_CHAT_TITLE): string {
    const session = new UiChatSession(undefined, title);
    this.sessions = [...this.sessions, session];
    this.activeSessionId = session.id;
    this.#notify();
    return session.id;
  }

  ensureSession(sessionId: string, title = ''): void {
    const id = sessionId.trim();
    if (!id || this.getSessionById(id)) return;
    this.sessions = [...this.sessions, new UiChatSession(id, title.trim() || NEW_CHAT_TITLE)];
    this.#notify();
  }

  setActiveSession(id: string): void {
    this.activeSessionId = id;
  }

  /** Closes the tab in this window. The host keeps the conversation, and what is written into a chat that another window shows. */
  closeSession(id: string): void {
    const session = this.getSessionById(id);
    if (!session) return;
    this.closedAtWork = [...this.untended, ...(session.isSessionBusy ? [session] : [])];
    this.#drop([id]);
    log.inBackground('Closing a chat', korvash.chats.close(id));
  }

  /** Ends the agent's work in the chat, and the queue with it. */
  async stopWork(id: string): Promise<void> {
    this.belongings.stopQueue(id);
    await korvash.agent.stopTask(id);
  }

  /** Lets go of a chat that the window which showed it has closed. */
  applyClosing(id: string): void {
    this.belongings.forget(id);
    if (!this.getSessionById(id)) return;
    this.sessions = this.sessions.filter((session) => session.id !== id);
    this.activeSessionId = (this.activeSession ?? this.sessions.at(0))?.id ?? null;
    this.#notify();
  }

  setThinking(thinking: boolean, sessionId: string): void {
    const session = this.getSessionById(sessionId);
    if (session) session.isThinking = thinking;
  }

  setSessionBusy(busy: boolean, sessionId: string): void {
    const session = this.getSessionById(sessionId);
    if (session) session.isSessionBusy = busy;
  }

  setSessionLockedProfile(sessionId: string, profileId: string | null): void {
    const session = this.getSessionById(sessionId);
    if (session) session.lockedProfileId = profileId;
  }

  /** Adds a message that only this window has, and answers its id. */
  addMessage(message: Omit<UiMessage, 'id' | 'timestamp'>, sessionId: string): string {
    const id = crypto.randomUUID();
    this.getSessionById(sessionId)?.putMessage({ ...message, id, timestamp: Date.now() });
    return id;
  }

  updateMessage(id: string, patch: Partial<Omit<UiMessage, 'id'>>, sessionId: string): void {
    this.getSessionById(sessionId)?.updateMessage(id, patch);
  }

  removeMessage(id: string, sessionId: string): void {
    this.getSessionById(sessionId)?.removeMessage(id);
  }

  clear(): void {
    this.activeSession?.replaceMessages([]);
  }

  /** The host pushes the updates of all sessions; those of a session that is not open here are dropped. */
  handleUiUpdate(update: UiUpdateAction): void {
    const isMeant = ({ id }: UiChatSession) => id === update.sessionId;
    const session = this.sessions.find(isMeant) ?? this.closedAtWork.find(isMeant);
    if (!session) return;
    session.applyUpdate(update);
    if (session.earlierCount > 0 && REORDERINGS.has(update.type))
      log.inBackground('Outlining a chat', this.#outline(session));
  }

  /** Opens the stored layout's chat tabs, still empty, so that the panels stand before the host has answered. */
  hydrateSessionInventoryFromLayout(
    sessionIds: readonly string[],
    preferredActiveSessionId?: string | null,
  ): void {
    const sessions = distinctIds(sessionIds).map((id) => this.getSessionById(id) ?? new UiChatSession(id));
    if (sessions.length > 0) this.#setInventory(sessions, preferredActiveSessionId);
    this.sessionInventoryHydrated = true;
  }

  /** Makes these sessions the open ones, as the host has them; one of which it knows nothing leaves. */
  async hydrateSessionsFromBackend(
    sessionIds: readonly string[],
    preferredActiveSessionId?: string | null,
  ): Promise<void> {
    const ids = distinctIds(sessionIds);
    if (ids.length === 0) return;
    const heldBefore = new Set(this.sessions);
    const answer = await orLogged('Failed to outline the chats:', () => korvash.agent.outlineChats(ids));
    if (!answer) return;
    const outlines = new Map(answer.map((outline) => [outline.id, outline]));
    runInAction(() => {
      const known = ids
        .filter((id) => outlines.has(id) || this.belongings.isOpen(id))
        .map((id) => this.#hold(id, outlines.get(id)));
      // The window is in use while it loads: a chat that was opened meanwhile stays, and stays in front.
      const opened = this.sessions.filter((session) => !heldBefore.has(session) && !known.includes(session));
      const sessions = [...known, ...opened];
      const preferred = opened.length > 0 ? this.activeSessionId : preferredActiveSessionId;
      this.#setInventory(sessions.length > 0 ? sessions : [new UiChatSession()], preferred);
      this.sessionInventoryHydrated = true;
      this.#notify();
    });
  }

  /** Holds the chat as its tab needs it, and fails when the host does not know it. */
  async hydrateSessionFromBackend(id: string): Promise<UiChatSession> {
    const [outline] = await korvash.agent.outlineChats([id]);
    if (!outline) throw new Error(`Session not found: ${id}`);
    return runInAction(() => {
      const session = this.#hold(id, outline);
      if (!this.sessions.includes(session)) this.sessions = [...this.sessions, session];
      this.#notify();
      return session;
    });
  }

  /** Brings the chat to the front, with its transcript. */
  loadChatHistory(id: string): Promise<void> {
    return loggingFailure('Failed to load chat history:', async () => {
      const session = await this.hydrateSessionFromBackend(id);
      this.setActiveSession(id);
      await this.readTranscript(session);
    });
  }

  /** For whoever shows the chat. Resolves when the end of its transcript is here; what stands before that follows. */
  readTranscript(session: UiChatSession): Promise<void> {
    if (session.isRead) return Promise.resolve();
    const reading = this.#readings.get(session) ?? this.#readPart(session, null);
    this.#readings.set(session, reading);
    return reading;
  }

  /** Every stored conversation, the latest first; none when the host fails. */
  async getAllChatHistory() {
    return (await orLogged('Failed to get chat history:', () => korvash.agent.getAllChatHistory())) ?? [];
  }

  deleteChatSession(sessionId: string): Promise<void> {
    return this.deleteChatSessions([sessionId]);
  }

  async deleteChatSessions(sessionIds: readonly string[]): Promise<void> {
    const ids = distinctIds(sessionIds);
    if (ids.length === 0) return;
    await loggingFailure('Failed to delete chat session(s):', () =>
      ids.length === 1 ? korvash.agent.deleteChatSession(ids[0]!) : korvash.agent.deleteChatSessions(ids),
    );
    this.applyDeletion(ids);
  }

  /** Closes the tabs of chats that the host no longer has, whoever deleted them. */
  applyDeletion(sessionIds: readonly string[]): void {
    this.closedAtWork = this.closedAtWork.filter(({ id }) => !sessionIds.includes(id));
    const deleted = this.sessions.filter(({ id }) => sessionIds.includes(id));
    if (deleted.length === 0) return;
    for (const session of deleted) {
      session.isDeleted = true;
      this.belongings.forget(session.id);
      // A draft that was on its way to the host would have opened it there again.
      log.inBackground('Closing a chat', korvash.chats.close(session.id));
    }
    this.#drop(sessionIds);
  }

  async renameChatSession(sessionId: string, newTitle: string): Promise<void> {
    await loggingFailure('Failed to rename chat session:', () =>
      korvash.agent.renameSession(sessionId, newTitle),
    );
    this.applyTitle(sessionId, newTitle);
  }

  applyTitle(sessionId: string, title: string): void {
    const session = this.getSessionById(sessionId);
    if (session) session.title = title;
  }

  /** Copies the conversation up to a message into a new session, and opens that. */
  async branchFromMessage(sessionId: string, backendMessageId: string) {
    const answer = await korvash.agent.branchFromMessage(sessionId, backendMessageId);
    if (!answer.ok) throw new Error(answer.reason || 'Failed to branch chat session.');
    await this.loadChatHistory(answer.sessionId);
    return answer;
  }

  #hold(id: string, outline: ChatOutline | undefined): UiChatSession {
    const session = this.getSessionById(id) ?? new UiChatSession(id);
    if (outline) session.takeOutline(outline);
    return session;
  }

  async #outline(session: UiChatSession): Promise<void> {
    const [outline] = await korvash.agent.outlineChats([session.id]);
    if (outline) session.takeOutline(outline);
  }

  /** Answers and pushes arrive in the host's order, so what a part holds is exactly what has been pushed before it. */
  async #readPart(session: UiChatSession, beforeId: string | null): Promise<void> {
    try {
      session.takePart(await korvash.agent.readTranscript(session.id, beforeId), beforeId);
    } catch (error) {
      // What is said from now on is seen all the same.
      session.setRead();
      throw error;
    }
    if (session.earlierCount === 0 || !this.sessions.includes(session)) return;
    log.inBackground('Reading a long chat', this.#readPart(session, session.messageIds[0] ?? null));
  }

  #setInventory(sessions: UiChatSession[], preferredId: string | null | undefined): void {
    this.sessions = sessions;
    this.activeSessionId = (this.getSessionById(preferredId) ?? this.activeSession ?? sessions[0]!).id;
  }

  /** From a dropped active one the next to its left takes over, else the first. */
  #drop(ids: readonly string[]): void {
    const isKept = ({ id }: UiChatSession) => !ids.includes(id);
    const place = this.sessions.findIndex(({ id }) => id === this.activeSessionId);
    const heir = this.sessions.slice(0, place).findLast(isKept);
    this.sessions = this.sessions.filter(isKept);
    if (this.sessions.length === 0) {
      this.createSession();
      return;
    }
    this.activeSessionId = (this.activeSession ?? heir ?? this.sessions[0]!).id;
    this.#notify();
  }

  #notify(): void {
    this.#sessionsChangedListener?.(this.sessions.map(({ id }) => id));
  }
}
