import { randomUUID } from 'node:crypto';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { BranchResult } from '@tovrel/shared/chat/chatSessions.ts';
import { NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import {
  type UiMessage,
  type UiSession,
  type UiSessionSummary,
  type UiUpdateAction,
  unseenEndOf,
} from '@tovrel/shared/chat/chatView.ts';
import { normalizeCompactionBoundaryMarkers } from '@tovrel/shared/chat/compactionBoundaries.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { countCommonHead } from '../../util/countCommonHead.ts';
import { explainRefusal } from '../../util/disk/openSqliteDatabase.ts';
import { flushOnExit } from './flushOnExit.ts';
import type { HistorySqliteStore } from './HistorySqliteStore.ts';
import { LiveUiSession } from './LiveUiSession.ts';
import { cutAtMessage, dropQuestion, projectAgentEvent } from './projectAgentEvent.ts';
import * as readableMarkdown from './readableMarkdown.ts';
import {
  buildUiSessionSummary,
  restoreLegacyAutoTitleIfTruncated,
  sanitizeUiSession,
} from './uiHistoryHelpers.ts';

const log = logger('UIHistory');

/** Quiet time after the last event before the changes are written. */
const FLUSH_DEBOUNCE_MS = 1500;

/** How long changes wait for such a pause: in a stream without one, this is all that a crash can cost. */
const MAX_FLUSH_DELAY_MS = 5000;

/** Sessions kept in memory; beyond that, those that rest longest are left to the store. */
const MAX_CACHED_SESSIONS = 32;

/**
 * The agent stores a request before it works on it, and cuts its history at once: after a crash, the chat must neither
 * hide what the model still knows nor show what it has forgotten.
 */
const EVENTS_WRITTEN_AT_ONCE: readonly AgentEvent['type'][] = ['user_input', 'rollback'];

/**
 * What the chat view shows of every conversation. The sessions in memory are the truth; the store trails them by a few
 * seconds at most.
 */
export class UIHistoryService {
  readonly #store: HistorySqliteStore;
  /** The least recently used first. */
  readonly #sessions = new Map<string, LiveUiSession>();
  readonly #summaries: Map<string, UiSessionSummary>;
  readonly #dirtySessions = new Set<string>();
  #pauseTimer: NodeJS.Timeout | undefined;
  /** Runs while there may be changes that are not written. */
  #limitTimer: NodeJS.Timeout | undefined;
  readonly #stopFlushingOnExit: () => void;

  constructor({ store }: { store: HistorySqliteStore }) {
    this.#store = store;
    const summaries = explainRefusal('history', store.getFilePath(), () => store.listUiSessionSummaries());
    this.#summaries = new Map(summaries.map((summary) => [summary.id, summary]));
    this.#stopFlushingOnExit = flushOnExit(() => this.flush());
  }

  /** Takes an agent event into the session's chat view; clients apply the returned actions to their copies. */
  recordEvent(sessionId: string, event: AgentEvent): UiUpdateAction[] {
    const live = this.#load(sessionId) ?? createSession(sessionId);
    live.session.updatedAt = Date.now();
    const actions = projectAgentEvent(live, event);
    // The end of a command must not bring back the chat that it has outlived.
    if (live.messages.length === 0 && !this.#sessions.has(sessionId)) return actions;
    this.#sessions.set(sessionId, live);
    this.#scheduleFlush(sessionId);
    if (EVENTS_WRITTEN_AT_ONCE.includes(event.type)) {
      log.attempt('Storing the chat view', undefined, () => this.flush(sessionId));
    }
    return actions;
  }

  /** Takes an answered question out of the view, as the step that has asked it may tell nothing more for minutes. */
  settleQuestion(approvalId: string): UiUpdateAction[] {
    // Only a chat that is held in memory has open questions.
    return [...this.#sessions.values()].flatMap((live) => dropQuestion(live, approvalId));
  }

  /** Writes the changes of one session, or of all; a session that cannot be written holds up no other. */
  flush(sessionId?: string): void {
    const failures: unknown[] = [];
    for (const id of sessionId === undefined ? [...this.#dirtySessions] : [sessionId]) {
      const live = this.#sessions.get(id);
      if (!live || !this.#dirtySessions.has(id)) continue;
      try {
        this.#write(live);
        this.#dirtySessions.delete(id);
      } catch (error) {
        failures.push(error);
      }
    }
    this.#dropRestingSessions();
    if (failures.length > 0) throw failures[0];
  }

  getMessages(sessionId: string): UiMessage[] {
    return this.getSession(sessionId)?.messages ?? [];
  }

  /** A question is open only while its run waits, which keeps the session in memory. */
  getQuestions(sessionId: string): UiMessage[] {
    return this.#sessions.get(sessionId)?.messages.filter(({ type }) => type === 'ask') ?? [];
  }

  getSession(sessionId: string): UiSession | null {
    return this.#load(sessionId)?.session ?? null;
  }

  /** Reads no message from the store. */
  getSessionSummary(sessionId: string): UiSessionSummary | null {
    const live = this.#sessions.get(sessionId);
    return live ? buildUiSessionSummary(live.session) : (this.#summaries.get(sessionId) ?? null);
  }

  /** Every stored session with all its messages: only for work that needs the whole store. */
  getAllSessions(): UiSession[] {
    return this.#store.listUiSessions().map(sanitizeUiSession);
  }

  /** Latest update first. */
  getAllSessionSummaries(): UiSessionSummary[] {
    // Built when asked for: while an answer streams in, nobody needs its preview at every chunk.
    for (const [id, { session }] of this.#sessions) this.#summaries.set(id, buildUiSessionSummary(session));
    return [...this.#summaries.values()].sort((a, b) => b.updatedAt - a.updatedAt);
  }

  /** The ids of the images that its stored messages show, each with the time of its message. */
  listImages(sessionId: string): [id: string, usedAt: number][] {
    return this.#store.listUiSessionImages(sessionId);
  }

  deleteSession(sessionId: string): void {
    this.deleteSessions([sessionId]);
  }

  deleteSessions(sessionIds: readonly string[]): void {
    const ids = new Set(sessionIds.filter((id) => id.trim() !== ''));
    if (ids.size === 0) return;
    for (const id of ids) {
      this.#sessions.delete(id);
      this.#summaries.delete(id);
      this.#dirtySessions.delete(id);
    }
    this.#store.deleteUiSessions([...ids]);
  }

  renameSession(sessionId: string, title: string): void {
    const updatedAt = Date.now();
    const live = this.#load(sessionId);
    if (live) {
      Object.assign(live.session, { title, updatedAt });
      this.#flushNow(sessionId);
      return;
    }
    const summary = this.#summaries.get(sessionId);
    if (!summary) {
      // A chat that nobody has written in yet; its first message stores it.
      this.#sessions.set(sessionId, createSession(sessionId, title));
      return;
    }
    this.#summaries.set(sessionId, { ...summary, title, updatedAt });
    this.#store.renameUiSession(sessionId, title, updatedAt);
  }

  /** Passes the title and every message through `change`, and stores the outcome at once. */
  rewrite(sessionId: string, change: <Value extends string | UiMessage>(value: Value) => Value): void {
    const live = this.#load(sessionId);
    if (!live) return;
    live.session.title = change(live.session.title);
    live.rearrange(live.messages.map(change));
    this.#flushNow(sessionId);
  }

  /** Removes the message with that backend id and everything after it; answers how many messages went. */
  rollbackToMessage(sessionId: string, backendMessageId: string): number {
    const live = this.#load(sessionId);
    const removedCount = live ? cutAtMessage(live, backendMessageId) : 0;
    if (removedCount > 0) this.#flushNow(sessionId);
    return removedCount;
  }

  /** Copies a session up to and including the message with that backend id. */
  branchFromMessage(
    sourceSessionId: string,
    branchSessionId: string,
    backendMessageId: string,
    title: string,
  ): BranchResult {
    const source = this.#load(sourceSessionId);
    if (!source) return { ok: false, reason: 'Source UI session not found.' };
    // An answer that took several attempts stands there once for each, and only the last one is whole.
    const target = source.messages.findLastIndex((message) => message.backendMessageId === backendMessageId);
    if (target === -1) return { ok: false, reason: 'Branch target UI message not found.' };

    const copies = source.messages
      .slice(0, target + 1)
      .filter(isStored)
      .map((message) => ({ ...withoutOpenEnd(message), id: randomUUID(), streaming: false }));
    const branch: UiSession = {
      id: branchSessionId,
      title: title.trim() || 'Branch',
      messages: normalizeCompactionBoundaryMarkers(copies),
      updatedAt: Date.now(),
    };
    this.#sessions.set(branchSessionId, new LiveUiSession(branch));
    this.#flushNow(branchSessionId);
    return {
      ok: true,
      sessionId: branchSessionId,
      title: branch.title,
      messageCount: branch.messages.length,
    };
  }

  toReadableMarkdown(messages: readonly UiMessage[], title: string): string {
    return readableMarkdown.toReadableMarkdown(messages, title);
  }

  toReadableMarkdownFragment(messages: readonly UiMessage[]): string {
    return readableMarkdown.toReadableMarkdownFragment(messages);
  }

  /** The bodies of the session's messages that carry one of these chat-view ids, in the session's order. */
  toReadableMarkdownFragmentByMessageIds(sessionId: string, messageIds: readonly string[]): string {
    const wanted = new Set(messageIds);
    return this.toReadableMarkdownFragment(this.getMessages(sessionId).filter(({ id }) => wanted.has(id)));
  }

  /** Writes what is left and lets go of the process; the store stays open. */
  dispose(): void {
    clearTimeout(this.#pauseTimer);
    clearInterval(this.#limitTimer);
    this.#stopFlushingOnExit();
    try {
      this.flush();
    } catch {
      // The owner may have closed the store first.
    }
  }

  #load(sessionId: string): LiveUiSession | undefined {
    const live = this.#sessions.get(sessionId) ?? this.#read(sessionId);
    if (!live) return undefined;
    this.#sessions.delete(sessionId);
    this.#sessions.set(sessionId, live);
    return live;
  }

  #read(sessionId: string): LiveUiSession | undefined {
    const stored = this.#store.loadUiSession(sessionId);
    if (!stored) return undefined;
    const session = sanitizeUiSession(stored);
    this.#dropRestingSessions();
    return new LiveUiSession(session, countCommonHead(stored.messages, session.messages));
  }

  /** Every change puts the write off, within the limit; the timers do not keep the process alive. */
  #scheduleFlush(sessionId: string): void {
    this.#dirtySessions.add(sessionId);
    clearTimeout(this.#pauseTimer);
    this.#pauseTimer = setTimeout(() => this.#autoFlush(), FLUSH_DEBOUNCE_MS).unref();
    this.#limitTimer ??= setInterval(() => this.#autoFlush(), MAX_FLUSH_DELAY_MS).unref();
  }

  #autoFlush(): void {
    try {
      this.flush();
      clearInterval(this.#limitTimer);
      this.#limitTimer = undefined;
    } catch (error) {
      // The limit comes round again, and with it the next attempt.
      log.error('auto-flush failed:', error);
    }
  }

  /** Fails when the write does; the change stands, and is written when that is possible again. */
  #flushNow(sessionId: string): void {
    this.#scheduleFlush(sessionId);
    this.flush(sessionId);
  }

  #write(live: LiveUiSession): void {
    restoreLegacyAutoTitleIfTruncated(live.session);
    const session = { ...live.session, messages: live.messages.filter(isStored) };
    const summary = buildUiSessionSummary(session);
    const from = live.messages.slice(0, live.persistedMessageCount).filter(isStored).length;
    try {
      this.#store.appendUiSessionMessages(session.id, session.messages, from, summary);
    } catch {
      // Whatever the incremental write stumbled over, writing the session whole puts right, or it tells the reason.
      this.#store.saveUiSessions([{ session, summary }]);
    }
    live.persistedMessageCount = live.messages.length;
  }

  /** Lets go of resting sessions beyond the bound; read again, they are the same. */
  #dropRestingSessions(): void {
    for (const [id, { session }] of this.#sessions) {
      if (this.#sessions.size <= MAX_CACHED_SESSIONS) return;
      const isAtRest =
        !this.#dirtySessions.has(id) &&
        session.messages.every((message) => isStored(message) && !message.streaming);
      if (!isAtRest) continue;
      this.#summaries.set(id, buildUiSessionSummary(session));
      this.#sessions.delete(id);
    }
  }
}

function createSession(id: string, title = NEW_CHAT_TITLE): LiveUiSession {
  return new LiveUiSession({ id, title, messages: [], updatedAt: Date.now() });
}

/** Only the chat that has started a command is told of its end. */
function withoutOpenEnd(message: UiMessage): UiMessage {
  const { metadata } = message;
  if (unseenEndOf(metadata) !== 'went-on') return message;
  return { ...message, metadata: { ...metadata, exitCode: -1, unseen: 'unreported' } };
}

/** A pending approval lives in memory only: after a restart nobody waits for its answer. */
function isStored(message: UiMessage): boolean {
  return message.type !== 'ask';
}
