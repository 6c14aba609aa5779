import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { ApprovalDecision } from '@tovrel/shared/desktop/agent.ts';
import type { QueuedPrompt } from '@tovrel/shared/desktop/chats.ts';
import { makeAutoObservable, observable, observableRef, runInAction } from 'mobx';
import type { AppStore } from '../stores/AppStore.ts';
import { type ComposerDraft, hasContent } from '../stores/chat/ChatBelongings.ts';
import { STORE_OPTIONS } from '../stores/storeOptions.ts';
import { log, succeeds } from './chatLog.ts';
import type { Composer } from './composer/Composer.ts';

/** What the user does in one chat panel. Every flow keeps the session of its start, whichever tab shows by its end. */
export class ChatActions {
  readonly composer: { current: Composer | null } = { current: null };
  rollbackTarget: { sessionId: string; message: UiMessage } | null = null;
  isRollingBack = false;
  /** What was not sent, because the agent was at work. */
  refused: { sessionId: string; text: string } | null = null;
  queueEditTarget: QueuedPrompt | null = null;
  /** The approvals, by message id, whose answer is on its way. */
  readonly answering = observable.set<string>();
  readonly panelId: string;
  readonly #stopping = new Set<string>();
  readonly #store: AppStore;
  readonly #onSelectSession: (sessionId: string) => void;

  constructor(store: AppStore, panelId: string, onSelectSession: (sessionId: string) => void) {
    this.#store = store;
    this.panelId = panelId;
    this.#onSelectSession = onSelectSession;
    const fields = {
      composer: false,
      rollbackTarget: observableRef,
      queueEditTarget: observableRef,
    } as const;
    makeAutoObservable(this, fields, STORE_OPTIONS);
  }

  openNewSession(): void {
    const { chat, layout } = this.#store;
    layout.attachTabToPanel('chat', chat.createSession(), this.panelId);
    this.#focusComposer();
  }

  /** Enter in the composer. */
  submitDraft(sessionId: string): void {
    const { isOn } = this.#belongings.queueOf(sessionId);
    log.inBackground(
      'Sending a message',
      isOn ? this.handleQueueAdd(sessionId) : this.handleSendNormal(sessionId),
    );
  }

  handlePrimaryAction(sessionId: string): void {
    this.#focusComposer();
    if (hasContent(this.#belongings.draftOf(sessionId))) this.submitDraft(sessionId);
    else if (this.#belongings.queueOf(sessionId).isOn) this.#belongings.startQueue(sessionId);
  }

  async handleSendNormal(sessionId: string): Promise<void> {
    if (this.#isAtWork(sessionId)) {
      this.refused = { sessionId, text: this.#belongings.draftOf(sessionId).text };
      return;
    }
    await this.#handOn(sessionId, (draft) => this.#store.sendChatMessage(sessionId, draft));
  }

  /** Whether the draft stands there because the agent is still at work. */
  isRefused(sessionId: string): boolean {
    const draft = this.#belongings.draftOf(sessionId);
    const isSame = this.refused?.sessionId === sessionId && this.refused.text === draft.text;
    return isSame && hasContent(draft) && this.#isAtWork(sessionId);
  }

  async handleQueueAdd(sessionId: string): Promise<void> {
    await this.#handOn(sessionId, (draft) =>
      succeeds('Failed to queue a prompt:', () => this.#belongings.addPrompt(sessionId, draft)),
    );
  }

  handleQueueEditRequest(sessionId: string, item: QueuedPrompt): void {
    if (hasContent(this.#belongings.draftOf(sessionId))) this.queueEditTarget = item;
    else log.inBackground('Editing a queued prompt', this.handleQueueEditConfirm(sessionId, item));
  }

  async handleQueueEditConfirm(sessionId: string, item: QueuedPrompt): Promise<void> {
    this.queueEditTarget = null;
    await this.#belongings.editPrompt(sessionId, item);
    this.#focusComposer();
  }

  cancelQueueEdit(): void {
    this.queueEditTarget = null;
  }

  async stopCurrentRun(sessionId: string): Promise<void> {
    const { chat } = this.#store;
    const session = chat.getSessionById(sessionId);
    if (!session || this.#stopping.has(sessionId)) return;
    this.#stopping.add(sessionId);
    chat.setThinking(false, sessionId);
    this.#belongings.stopQueue(sessionId);
    for (const id of session.messageIds.filter((id) => session.messagesById.peek(id)?.type === 'ask')) {
      await this.handleAskDecision(sessionId, id, 'deny');
    }
    const isStopped = await succeeds('Failed to stop the task:', () => korvash.agent.stopTask(sessionId));
    if (!isStopped && session.isSessionBusy) chat.setThinking(true, sessionId);
    this.#stopping.delete(sessionId);
  }

  /** The question stays until the host has the answer, so that a reply that fails can be given again. */
  async handleAskDecision(sessionId: string, messageId: string, decision: ApprovalDecision): Promise<void> {
    const { chat } = this.#store;
    const message = chat.getSessionById(sessionId)?.messagesById.get(messageId);
    // The later questions of one tool call share its backend id, and each has an approval id of its own.
    const feedbackId = message?.metadata?.approvalId ?? message?.backendMessageId;
    if (!feedbackId || this.answering.has(messageId)) return;
    this.answering.add(messageId);
    this.#focusComposer();
    log.info(`Sending decision ${decision} for feedbackId=${feedbackId}`);
    const isAnswered = await succeeds('Failed to send the decision:', () =>
      korvash.agent.replyMessage(feedbackId, { decision }),
    );
    runInAction(() => {
      if (isAnswered) chat.removeMessage(messageId, sessionId);
      this.answering.delete(messageId);
    });
  }

  requestRollback(sessionId: string, message: UiMessage): void {
    this.rollbackTarget = { sessionId, message };
  }

  closeRollback(): void {
    this.rollbackTarget = null;
    this.isRollingBack = false;
  }

  async handleRollbackConfirm(): Promise<void> {
    if (!this.rollbackTarget || this.isRollingBack) return;
    const { sessionId, message } = this.rollbackTarget;
    const { backendMessageId, content, metadata } = message;
    if (!backendMessageId) return;
    this.isRollingBack = true;
    await succeeds('Failed to rollback message:', async () => {
      await korvash.agent.rollbackToMessage(sessionId, backendMessageId);
      this.#belongings.prependDraft(sessionId, { text: content, images: metadata?.inputImages ?? [] });
    });
    this.closeRollback();
    this.#focusComposer();
  }

  dismissMessage(sessionId: string, messageId: string): void {
    this.#store.chat.removeMessage(messageId, sessionId);
    this.#focusComposer();
  }

  async handleBranchFromMessage(sessionId: string, { backendMessageId }: UiMessage): Promise<void> {
    if (!backendMessageId) return;
    await succeeds('Failed to branch chat session:', async () => {
      const branch = await this.#store.chat.branchFromMessage(sessionId, backendMessageId);
      this.#store.layout.attachTabToPanel('chat', branch.sessionId, this.panelId);
      this.#onSelectSession(branch.sessionId);
    });
    this.#focusComposer();
  }

  #isAtWork(sessionId: string): boolean {
    const session = this.#store.chat.getSessionById(sessionId);
    return session !== null && (session.isThinking || session.isSessionBusy);
  }

  get #belongings() {
    return this.#store.chat.belongings;
  }

  /** The draft leaves at once, and comes back when nobody has taken it. What is typed meanwhile is the next message. */
  async #handOn(sessionId: string, take: (draft: ComposerDraft) => Promise<boolean>): Promise<void> {
    const draft = this.#belongings.draftOf(sessionId);
    if (!hasContent(draft)) return;
    this.#belongings.setDraft(sessionId, { text: '', images: [] });
    // The first line may be one of a configuration, which means nothing without its indentation.
    const text = draft.text.replace(/^\s*\n/, '').trimEnd();
    if (!(await take({ ...draft, text }))) this.#belongings.prependDraft(sessionId, draft);
  }

  /** The button that was pressed may be gone by the next frame, and the keyboard with it. */
  #focusComposer(): void {
    requestAnimationFrame(() => this.composer.current?.focus());
  }
}
