import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { ChatSession } from '@tovrel/shared/chat/chatSessions.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { RunMarker } from '../../history/ChatHistoryService.ts';
import { secretEraser } from '../../redaction/secretEraser.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { eraseFromSession } from '../sessions/forgetSecrets.ts';
import { restoreMessages, type StoredEntry } from '../sessions/restoreMessages.ts';
import { updateSessionFromMessages } from '../sessions/updateSessionFromMessages.ts';
import { withInterruptedToolCalls } from '../toolCalls/toolMessages.ts';
import type { AgentRun } from './AgentRun.ts';
import { createInterruptionNotice } from './interruptionNotice.ts';

const log = logger('AgentService_v2');

/** The stored conversation of one run: where it starts from, and where it ends up. */
export class RunHistory {
  /** Present when the process ended during the session's last run. */
  readonly interruptionNotice: ChatMessage | undefined;
  readonly messages: readonly ChatMessage[];
  readonly #runtime: AgentRuntime;
  readonly #session: ChatSession;
  /** What was stored when the run began. */
  readonly #entries: readonly StoredEntry[];
  readonly #maxTokens: number;
  readonly #secrets: ReadonlySet<string>;
  #progressSave: NodeJS.Immediate | undefined;

  /** What stands in `secrets` when the run is saved is left out. */
  constructor(
    runtime: AgentRuntime,
    sessionId: string,
    maxTokens: number,
    secrets: ReadonlySet<string> = new Set(),
  ) {
    this.#runtime = runtime;
    this.#maxTokens = maxTokens;
    this.#secrets = secrets;
    const stored = runtime.services.chatHistoryService.loadSession(sessionId);
    this.#session = stored ?? {
      id: sessionId,
      title: 'New Session',
      messages: new Map(),
      lastCheckpointOffset: 0,
      lastProfileMaxTokens: maxTokens,
    };
    this.#entries = [...this.#session.messages];
    this.messages = restoreMessages(this.#entries, 'before restoring session history', sessionId);
    if (stored) this.interruptionNotice = this.#takeInterruptionNotice();
  }

  /**
   * The marker tells the next run of this one when the process ends before it does. No run depends on it: on a full disk
   * the agent is needed most.
   */
  setMarker(marker: RunMarker): void {
    log.attempt(`Setting the run marker of session ${this.#session.id}`, undefined, () =>
      this.#runtime.services.chatHistoryService.setRunMarker(this.#session.id, marker),
    );
  }

  clearMarker(): void {
    log.attempt(`Clearing the run marker of session ${this.#session.id}`, undefined, () =>
      this.#runtime.services.chatHistoryService.clearRunMarker(this.#session.id),
    );
  }

  /**
   * Saves where the run stands, in case the process ends before it does. This happens when the run next waits for
   * something, which finds no step half done, and costs only what the run has added.
   */
  saveProgress(run: Pick<AgentRun, 'messages'>): void {
    this.#progressSave ??= setImmediate(() => {
      const messages = withInterruptedToolCalls(run.messages);
      this.#trySave(messages, this.#findUntouchedEntries(messages));
    });
  }

  /** Saves what a run has come to. */
  saveFinished(messages: readonly ChatMessage[]): void {
    try {
      this.save(messages);
    } catch (error) {
      throw new Error(
        `The conversation could not be stored: ${messageOf(error)}. It can go on and is stored with its next message, but is lost when the program ends before that.`,
        { cause: error },
      );
    }
  }

  /** Saves what a stopped or failed run leaves. */
  saveUnfinished(messages: readonly ChatMessage[]): void {
    if (messages.length === 0) return;
    this.#session.lastCheckpointOffset = messages.length;
    this.#trySave(messages);
  }

  /** Saves the messages; `untouched` are the stored forms of the first ones. */
  save(messages: readonly ChatMessage[], untouched: readonly StoredEntry[] = []): void {
    clearImmediate(this.#progressSave);
    this.#progressSave = undefined;
    const { services, settings } = this.#runtime;
    updateSessionFromMessages(this.#session, messages.slice(untouched.length), this.#maxTokens, {
      keepRawResponses: settings?.debugMode === true,
      playbooks: this.#runtime.collaborators.automationManager,
    });
    if (untouched.length > 0) this.#session.messages = new Map([...untouched, ...this.#session.messages]);
    if (this.#secrets.size > 0) eraseFromSession(this.#session, secretEraser(this.#secrets));
    services.chatHistoryService.saveSession(this.#session);
  }

  /** For saves on which no run depends. */
  #trySave(messages: readonly ChatMessage[], untouched?: readonly StoredEntry[]): void {
    try {
      this.save(messages, untouched);
    } catch (error) {
      log.warn('Failed to save session from checkpoint:', error);
    }
  }

  /** The stored messages that still head the history. The system prompt counts as one of them until the run ends. */
  #findUntouchedEntries(messages: readonly ChatMessage[]): readonly StoredEntry[] {
    if (this.messages.length < this.#entries.length) return [];
    const end = this.messages.findIndex((message, index) => {
      const isPrompt = index === 0 && message.type === 'system' && messages[0]?.type === 'system';
      return !isPrompt && !Object.is(message, messages[index]);
    });
    return end === -1 ? this.#entries : this.#entries.slice(0, end);
  }

  #takeInterruptionNotice(): ChatMessage | undefined {
    const { id } = this.#session;
    const marker = this.#runtime.services.chatHistoryService.getRunMarker(id);
    if (!marker) return undefined;
    this.clearMarker();
    log.warn(
      `Restored session ${id} after an interrupted run (${marker.runId}); injected interruption notice into context.`,
    );
    return createInterruptionNotice(marker);
  }
}
