import type { ChatMessage } from '@tovrel/shared/chatMessages.ts';
import type { ChatSession } from '@tovrel/shared/chatSessions.ts';
import { sanitizeStoredMessagesForChatRuntime } from '../AgentHelper/utils/storedMessages.ts';
import type { RunMarker } from '../ChatHistoryService.ts';
import type { AgentRuntime } from './AgentRuntime.ts';
import { createInterruptionNotice } from './interruptionNotice.ts';
import { withMessageId } from './toolMessages.ts';
import { updateSessionFromMessages } from './updateSessionFromMessages.ts';

/** The stored conversation of one run: where it starts from, and where it ends up. */
export class RunHistory {
  /** Present when the process ended during the session's last run. */
  readonly interruptionNotice: ChatMessage | undefined;
  readonly messages: readonly ChatMessage[];
  readonly #runtime: AgentRuntime;
  readonly #session: ChatSession;
  readonly #maxTokens: number;

  constructor(runtime: AgentRuntime, sessionId: string, maxTokens: number) {
    this.#runtime = runtime;
    this.#maxTokens = maxTokens;
    const stored = runtime.services.chatHistoryService.loadSession(sessionId);
    this.#session = stored ?? {
      id: sessionId,
      title: 'New Session',
      messages: new Map(),
      lastCheckpointOffset: 0,
      lastProfileMaxTokens: maxTokens,
    };
    this.messages = restoreMessages(this.#session);
    if (stored) this.interruptionNotice = this.#takeInterruptionNotice();
  }

  /** The marker tells the next run of this one when the process ends before it does. */
  setMarker(marker: RunMarker): void {
    this.#runtime.services.chatHistoryService.setRunMarker(this.#session.id, marker);
  }

  clearMarker(): void {
    try {
      this.#runtime.services.chatHistoryService.clearRunMarker(this.#session.id);
    } catch (error) {
      console.warn(`[AgentService_v2] Failed to clear the run marker of session ${this.#session.id}:`, error);
    }
  }

  save(messages: readonly ChatMessage[]): void {
    const { services, settings } = this.#runtime;
    updateSessionFromMessages(this.#session, messages, this.#maxTokens, {
      keepRawResponses: settings?.debugMode === true,
    });
    services.chatHistoryService.saveSession(this.#session);
  }

  /** Saves what a stopped or failed run leaves; its end does not depend on it. */
  saveUnfinished(messages: readonly ChatMessage[]): void {
    if (messages.length === 0) return;
    try {
      this.#session.lastCheckpointOffset = messages.length;
      this.save(messages);
    } catch (error) {
      console.warn('[AgentService_v2] Failed to save session from checkpoint:', error);
    }
  }

  #takeInterruptionNotice(): ChatMessage | undefined {
    const { id } = this.#session;
    const marker = this.#runtime.services.chatHistoryService.getRunMarker(id);
    if (!marker) return undefined;
    this.#runtime.services.chatHistoryService.clearRunMarker(id);
    console.warn(
      `[AgentService_v2] Restored session ${id} after an interrupted run (${marker.runId}); injected interruption notice into context.`,
    );
    return createInterruptionNotice(marker);
  }
}

function restoreMessages(session: ChatSession): readonly ChatMessage[] {
  const { messages, removedCount } = sanitizeStoredMessagesForChatRuntime([...session.messages.values()]);
  if (removedCount > 0) {
    console.warn(
      `[AgentService_v2] Dropped ${removedCount} invalid stored message(s) before restoring session history (sessionId=${session.id}).`,
    );
  }
  const usable = new Set(messages);
  // Old conversations name some messages only here, and the chat view knows them by these names.
  return [...session.messages].flatMap(([id, message]) =>
    usable.has(message) ? withMessageId(message, id) : [],
  );
}
